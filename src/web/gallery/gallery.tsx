import { LOCALES } from "@mivo/shared/i18n/locales";
import { useI18n } from "../i18n/use-i18n";
import { DropdownMenu } from "../ui/menu";
import { setReadOnly, useReadOnly } from "../ui/read-only";
import { setTheme, useTheme } from "../ui/theme";
import { AskSpecimens } from "./asks";
import { AttachmentSpecimens } from "./attachments";
import { ButtonSpecimens } from "./buttons";
import { CallSpecimens } from "./calls";
import { ChatSpecimens } from "./chat-preview";
import { ChromeSpecimens } from "./chrome";
import { ComposerSpecimens } from "./composer";
import { ConnectorSpecimens } from "./connectors";
import { DialogSpecimens } from "./dialogs";
import { EngineSpecimens } from "./engines";
import { FieldSpecimens } from "./fields";
import { FirstRunSpecimens } from "./first-run";
import { IconSpecimens } from "./icons";
import { LimitSpecimens } from "./limits";
import { MarkdownSpecimens } from "./markdown";
import { MascotSpecimens } from "./mascot";
import { MenuSpecimens } from "./menus";
import { NewChatSpecimens } from "./new-chat";
import { NoteSpecimens } from "./notes";
import { NoticeSpecimens } from "./notices";
import { PanelSpecimens } from "./panels";
import { PhoneCallSpecimens } from "./phone-calls";
import { PlanSpecimens } from "./plans";
import { RowSpecimens } from "./rows";
import { SidebarSpecimens } from "./sidebar";
import { TaskSpecimens } from "./tasks";
import { TranscriptSpecimens } from "./transcript";

const SECTIONS = {
  buttons: ButtonSpecimens,
  menus: MenuSpecimens,
  dialogs: DialogSpecimens,
  fields: FieldSpecimens,
  rows: RowSpecimens,
  sidebar: SidebarSpecimens,
  engines: EngineSpecimens,
  "new-chat": NewChatSpecimens,
  connectors: ConnectorSpecimens,
  "first-run": FirstRunSpecimens,
  plans: PlanSpecimens,
  tasks: TaskSpecimens,
  notices: NoticeSpecimens,
  chrome: ChromeSpecimens,
  markdown: MarkdownSpecimens,
  asks: AskSpecimens,
  limits: LimitSpecimens,
  transcript: TranscriptSpecimens,
  chat: ChatSpecimens,
  composer: ComposerSpecimens,
  calls: CallSpecimens,
  "phone-calls": PhoneCallSpecimens,
  attachments: AttachmentSpecimens,
  panels: PanelSpecimens,
  notes: NoteSpecimens,
  mascot: MascotSpecimens,
  icons: IconSpecimens,
};

/** Every piece of the user interface in every state, or those of some sections. Only development builds contain it. */
export function Gallery({ only }: { readonly only: readonly string[] }) {
  return (
    <>
      <Toolbar />
      <main className="mx-auto flex max-w-dialog-wide flex-col gap-space-48 px-space-32 py-space-32 phone:px-space-16">
        {Object.entries(SECTIONS).map(
          ([name, Specimens]) => (only.length === 0 || only.includes(name)) && <Specimens key={name} />,
        )}
      </main>
    </>
  );
}

const THEMES = ["system", "light", "dark"] as const;

function Toolbar() {
  const { locale, setLocale } = useI18n();
  const { preference } = useTheme();
  const readOnly = useReadOnly();
  return (
    <header className="sticky top-0 z-(--z-bar) flex flex-wrap items-center gap-space-8 border-subtle border-b bg-canvas px-space-32 py-space-8 phone:px-space-16">
      <h1 className="mr-auto font-strong text-subheading">UI kit</h1>
      <DropdownMenu
        track="settings.appearance.title"
        variant="pill"
        label={preference}
        menuLabel="Theme"
        items={THEMES.map((theme) => ({
          label: theme,
          track: "settings.appearance.title",
          checked: theme === preference,
          availableReadOnly: true,
          onSelect: () => setTheme(theme, localStorage, document),
        }))}
      />
      <DropdownMenu
        track="settings.language.title"
        variant="pill"
        label={locale}
        menuLabel="Language"
        items={LOCALES.map((each) => ({
          label: each,
          track: "settings.language.title",
          checked: each === locale,
          availableReadOnly: true,
          onSelect: () => setLocale(each),
        }))}
      />
      <label className="flex items-center gap-space-6 text-caption text-secondary">
        <input
          type="checkbox"
          className="mivo-checkbox"
          checked={readOnly}
          onChange={() => setReadOnly(!readOnly)}
        />
        read-only
      </label>
    </header>
  );
}
