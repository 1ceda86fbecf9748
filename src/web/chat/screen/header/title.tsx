import { SESSION_TITLE_MAX } from "@mivo/shared/runtime/protocol/ids";
import { type ReactNode, useCallback, useMemo, useRef, useState } from "react";
import { useStableCallback } from "../../../hooks/stable-callback";
import { useI18n } from "../../../i18n/use-i18n";
import { BaseButton } from "../../../ui/button";
import { PageTitle, useCompactHeader, useHeaderAction } from "../../../ui/page-chrome";
import { useReadOnly } from "../../../ui/read-only";
import { TitleRenameInput } from "../../../ui/title-rename-input";
import { renameChatByText } from "../../delivery/titles";
import { ChatPanelButtons, usePanelOpeners } from "../../panel/chat-panel";
import { FoldingAvatars } from "./fold";
import { ChatMenu } from "./menu";

const TITLE_CLASSES = "min-w-0 truncate font-semibold text-subheading phone:text-body";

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
  const [isRenaming, setIsRenaming] = useState(false);
  const rename = useStableCallback(() => setIsRenaming(true));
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
  const heading = isRenaming ? (
    <PageTitle title={title} editing>
      <TitleRenameInput
        label={text("chat.menu.rename")}
        title={title}
        maxLength={SESSION_TITLE_MAX}
        className="-ml-space-6 h-control-sm w-full max-w-measure-narrow font-semibold text-subheading"
        onEndKey={() => {
          wasEndedByKey.current = true;
        }}
        onCancel={() => setIsRenaming(false)}
        onCommit={(typed) => {
          setIsRenaming(false);
          void renameChatByText(chatId, typed);
        }}
      />
    </PageTitle>
  ) : (
    <PageTitle title={title} className="-ml-space-6 flex min-w-0">
      <BaseButton
        track="chat.menu.rename"
        label={text("chat.header.renameTitle", { title })}
        title={title}
        onClick={rename}
        ref={takeFocusBack}
        className={`block max-w-full rounded-md px-space-6 text-left enabled:hover:bg-raised ${TITLE_CLASSES}`}
      >
        <span data-private="true" className="block truncate">
          {title}
        </span>
      </BaseButton>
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
