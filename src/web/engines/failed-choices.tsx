import { useI18n } from "../i18n/use-i18n";
import { AlertLine } from "../ui/dialog";
import { MENU_NOTE_CLASSES, MenuItems, MenuNote, MenuSeparator } from "../ui/menu-items";

interface MenuRetryProps {
  readonly busy: boolean;
  readonly onRetry: () => void;
}

/** Reads the choices of a menu again, which stays open as they will show in it. */
export function MenuRetry({ busy, onRetry }: MenuRetryProps) {
  const { text } = useI18n();
  return (
    <MenuItems
      items={[
        {
          label: text("common.tryAgain"),
          track: "common.tryAgain",
          icon: "rotate-ccw",
          compact: true,
          disabled: busy,
          onSelect: onRetry,
        },
      ]}
      onSelected={() => {}}
    />
  );
}

interface FailedChoicesProps extends MenuRetryProps {
  /** The coworker's name. */
  readonly agent: string;
  readonly body?: string | undefined;
}

/** Says in a menu that its AI apps and models could not be read. */
export function FailedChoices({ agent, body, ...retry }: FailedChoicesProps) {
  const { text } = useI18n();
  return (
    <>
      <div className={MENU_NOTE_CLASSES}>
        <AlertLine>{text("newChat.engineOptions.failed.title", { agent })}</AlertLine>
      </div>
      {body && <MenuNote>{body}</MenuNote>}
      <MenuRetry {...retry} />
      <MenuSeparator />
    </>
  );
}
