import type { ReactNode } from "react";
import type { WindowPlatform } from "../../device/platform";
import { useI18n } from "../../i18n/use-i18n";
import type { BannerSpec } from "../../ui/banner-spec";
import { useReadOnly } from "../../ui/read-only";
import { ComposerDropZone } from "../attachments/drop-zone";
import { BannerSlot } from "../notices/banner-slot";
import type { WorkInProgress } from "../notices/working-indicator";
import { TranscriptScroller } from "../transcript/scroller";
import { ChatHeader } from "./header/header";
import { ChatTitle } from "./header/title";
import { LocalCopyBanner } from "./local-copy-banner";

/** Where a chat's screen stands. */
export interface ScreenFrame {
  readonly platform: WindowPlatform;
  /** There is room for the chat only. */
  readonly narrow: boolean;
}

interface ChatLayoutProps extends ScreenFrame {
  readonly title: string;
  /** Who takes part, where several do. */
  readonly participants?: ReactNode;
  /** The chat whose title the person can change. */
  readonly renames?: string;
  /** Stands above all that scrolls. */
  readonly strip?: ReactNode;
  /** Stands above the transcript. */
  readonly banner?: BannerSpec | null;
  /** Stands above the composer. */
  readonly notice?: BannerSpec | null;
  readonly composer?: ReactNode;
  /** The draft that takes files dropped on the chat; null where nothing can be attached. */
  readonly draftId?: string | null;
  /** What the coworker does just now, for a person who reads elsewhere in the chat. */
  readonly work?: WorkInProgress | null;
  /** Another value with each message that the person sends. */
  readonly sent: number;
  /** Stands beside all that is below the header. */
  readonly panel?: ReactNode;
  /** The transcript. */
  readonly children: ReactNode;
}

/** Keeps lines readable however wide the window is, and what stands below each other in line. */
const COLUMN_CLASS =
  "overflow-y-auto [scrollbar-gutter:stable] px-[max(var(--spacing-space-32),calc((100%-var(--spacing-measure))/2))] phone:px-space-16";

/**
 * The frame of every chat. What it looks for with `:has` stands beside the transcript: to look for it around that would
 * have the browser search all of the chat for each word that the coworker writes.
 */
export function ChatLayout(props: ChatLayoutProps) {
  const {
    title,
    participants,
    banner = null,
    notice = null,
    composer,
    draftId = null,
    work,
    sent,
    panel,
    children,
  } = props;
  const { text } = useI18n();
  const isReadOnly = useReadOnly();
  return (
    <div className="absolute inset-0 flex min-h-0 flex-col">
      <ChatHeader platform={props.platform} narrow={props.narrow}>
        <ChatTitle title={title} chatId={props.renames}>
          {participants}
        </ChatTitle>
      </ChatHeader>
      <div className="relative flex min-h-0 flex-1">
        <ComposerDropZone
          draftId={draftId}
          className="relative flex min-h-0 min-w-0 flex-1 flex-col transition-[visibility] duration-(--duration-sheet) has-[~[data-covers-page]]:invisible"
        >
          {props.strip}
          <TranscriptScroller
            label={text("chat.transcript")}
            sent={sent}
            working={
              work && work.label !== null
                ? { label: work.label, jumpTitle: text("chat.jumpToLatest"), action: work.action }
                : undefined
            }
            jumpLabel={text("chat.newMessages")}
            className={`flex flex-col gap-space-16 py-space-20 group-has-[~*_[data-in-call]]/transcript:pb-[calc(var(--spacing-space-20)+var(--spacing-voice-end-clearance))] ${COLUMN_CLASS}`}
          >
            {!isReadOnly && <BannerSlot banner={banner} />}
            {children}
          </TranscriptScroller>
          <div
            className={`flex max-h-3/4 shrink-0 flex-col gap-space-12 pt-space-4 pb-[max(var(--spacing-space-12),env(safe-area-inset-bottom))] ${COLUMN_CLASS}`}
          >
            {isReadOnly ? <LocalCopyBanner /> : <BannerSlot banner={notice} />}
            {composer}
          </div>
        </ComposerDropZone>
        {panel}
      </div>
    </div>
  );
}
