import { SESSION_TITLE_MAX } from "@mivo/shared/runtime/protocol/ids";
import { type ReactNode, useCallback, useLayoutEffect, useMemo, useRef, useState } from "react";
import { useStableCallback } from "../../../hooks/stable-callback";
import { useI18n } from "../../../i18n/use-i18n";
import { BaseButton } from "../../../ui/button";
import { PageTitle, useCompactHeader, useHeaderAction } from "../../../ui/page-chrome";
import { useReadOnly } from "../../../ui/read-only";
import { renameChatByText } from "../../delivery/titles";
import { ChatPanelButtons, usePanelOpeners } from "../../panel/chat-panel";
import { FoldingAvatars } from "./fold";
import { ChatMenu } from "./menu";

const TITLE_CLASSES = "min-w-0 truncate font-semibold text-subheading";

interface ChatTitleProps {
  readonly title: string;
  /** The chat that the person can rename here. */
  readonly chatId?: string | undefined;
  /** Stands beside the title. */
  readonly children?: ReactNode;
}

/** A chat's title, which the person can change, with what else can be done with the chat. */
export function ChatTitle({ title, chatId, children }: ChatTitleProps) {
  const isReadOnly = useReadOnly();
  if (isReadOnly || chatId === undefined)
    return (
      <>
        <PageTitle title={title} hint={title} className={TITLE_CLASSES} />
        <FoldingAvatars>{children}</FoldingAvatars>
        <HeaderButtons />
      </>
    );
  return (
    <RenamableTitle key={chatId} title={title} chatId={chatId}>
      {children}
    </RenamableTitle>
  );
}

function RenamableTitle({ title, chatId, children }: ChatTitleProps & { readonly chatId: string }) {
  const { text } = useI18n();
  const [typed, setTyped] = useState<string | null>(null);
  const rename = useStableCallback(() => setTyped(title));
  const wasEndedByKey = useRef(false);
  const takeFocusBack = useCallback((button: HTMLButtonElement | null) => {
    if (!button || !wasEndedByKey.current) return;
    wasEndedByKey.current = false;
    button.focus();
  }, []);
  const { openDetails, openTasks } = usePanelOpeners();
  // The compact bar draws it, which stands outside of the chat.
  const menu = useMemo(
    () => <ChatMenu chatId={chatId} onRename={rename} onDetails={openDetails} onTasks={openTasks} />,
    [chatId, rename, openDetails, openTasks],
  );
  useHeaderAction(menu);
  const heading =
    typed === null ? (
      <PageTitle title={title} className="-ml-space-6 min-w-0">
        <BaseButton
          track="chat.menu.rename"
          label={text("chat.header.renameTitle", { title })}
          title={title}
          onClick={rename}
          ref={takeFocusBack}
          className={`max-w-full rounded-md px-space-6 text-left enabled:hover:bg-raised ${TITLE_CLASSES}`}
        >
          <span className="block truncate">{title}</span>
        </BaseButton>
      </PageTitle>
    ) : (
      <PageTitle title={title} editing>
        <TitleRenameInput
          label={text("chat.menu.rename")}
          value={typed}
          onChange={setTyped}
          onEndKey={() => {
            wasEndedByKey.current = true;
          }}
          onCancel={() => setTyped(null)}
          onCommit={() => {
            setTyped(null);
            if (typed !== title) void renameChatByText(chatId, typed);
          }}
        />
      </PageTitle>
    );
  return (
    <>
      {heading}
      <FoldingAvatars>{children}</FoldingAvatars>
      <HeaderButtons>{menu}</HeaderButtons>
    </>
  );
}

/** What stands at the header's end: the chat's menu between the buttons of its side panel. */
function HeaderButtons({ children }: { readonly children?: ReactNode }) {
  if (useCompactHeader()) return null;
  return (
    <div className="ml-auto flex shrink-0 items-center gap-space-4">
      <ChatPanelButtons>
        <span data-header-item="menu" className="flex">
          {children}
        </span>
      </ChatPanelButtons>
    </div>
  );
}

interface TitleRenameInputProps {
  readonly label: string;
  readonly value: string;
  readonly onChange: (value: string) => void;
  /** Comes before the end where a key brings it about. */
  readonly onEndKey: () => void;
  readonly onCommit: () => void;
  readonly onCancel: () => void;
}

/** A title while it is typed. Leaving the field keeps what was typed. */
function TitleRenameInput(props: TitleRenameInputProps) {
  const { label, value, onChange, onEndKey, onCommit, onCancel } = props;
  const field = useRef<HTMLInputElement>(null);
  const isOver = useRef(false);
  useLayoutEffect(() => {
    field.current?.focus();
    field.current?.select();
  }, []);
  const end = (how: () => void) => {
    if (isOver.current) return;
    isOver.current = true;
    how();
  };
  return (
    <input
      ref={field}
      aria-label={label}
      value={value}
      maxLength={SESSION_TITLE_MAX}
      onChange={(event) => onChange(event.target.value)}
      onBlur={() => end(onCommit)}
      onKeyDown={(event) => {
        if (event.nativeEvent.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
        event.preventDefault();
        onEndKey();
        end(event.key === "Enter" ? onCommit : onCancel);
      }}
      className="-ml-space-6 h-control-sm w-full max-w-measure-narrow min-w-0 rounded-md border border-strong bg-surface px-space-6 font-semibold text-primary text-subheading pointer-coarse:text-field-touch"
    />
  );
}
