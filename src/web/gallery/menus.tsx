import { useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { DropdownMenu } from "../ui/menu";
import { type MenuEntry, MenuOption } from "../ui/menu-items";
import { useChatActions } from "./chat-actions";
import { FailingRemoval } from "./dialogs";
import { Section, Specimens } from "./specimens";

const AGENT = { agent: "Pimbo" };

export function MenuSpecimens() {
  const { text } = useI18n();
  const [deleting, setDeleting] = useState(false);
  const actions = useChatActions(() => setDeleting(true));
  const [mode, setMode] = useState<"auto" | "yolo">("auto");
  const modes: readonly MenuEntry[] = [
    {
      label: text("chat.mode.auto"),
      detail: text("chat.mode.auto.body", AGENT),
      track: "chat.mode.auto",
      checked: mode === "auto",
      onSelect: () => setMode("auto"),
    },
    {
      label: text("chat.mode.yolo"),
      detail: text("chat.mode.yolo.body", AGENT),
      track: "chat.mode.yolo",
      checked: mode === "yolo",
      badge: text("status.paused"),
      onSelect: () => setMode("yolo"),
    },
  ];
  const teammates: readonly MenuEntry[] = ["Mivo", "Pimbo", "Ondessa"].map((name, index) => ({
    label: name,
    initial: name.charAt(0),
    track: "sidebar.coworkers",
    onSelect: () => {},
    ...(index === 1 && { badge: text("status.needsYou") }),
    ...(index === 2 && { note: text("chat.mode.yolo.body", { agent: name }) }),
  }));
  return (
    <Section title="Menus">
      <Specimens name="Triggers">
        <DropdownMenu track="chat.menu.label" label={text("chat.menu.label")} items={actions} />
        <DropdownMenu track="chat.menu.label" label="Ghost" variant="ghost" items={actions} />
        <DropdownMenu track="chat.menu.label" label={text("chat.menu.label")} textTrigger items={actions} />
        <DropdownMenu
          track="sidebar.coworkers"
          label={text("sidebar.coworkers")}
          variant="pill"
          items={teammates}
        />
        <DropdownMenu
          track="sidebar.newChat"
          label={text("sidebar.newChat")}
          variant="primary"
          items={teammates}
        />
        <DropdownMenu
          track="chat.mode.heading"
          label={text(mode === "auto" ? "chat.mode.auto" : "chat.mode.yolo")}
          variant="quiet"
          icon="shield"
          above
          caption={text("chat.mode.heading", AGENT)}
          footnote={text("chat.mode.note")}
          items={modes}
        />
      </Specimens>
      <Specimens name="Busy, disabled">
        <DropdownMenu track="chat.menu.label" label="Busy" items={actions} busy />
        <DropdownMenu
          track="chat.menu.label"
          label={text("chat.menu.label")}
          textTrigger
          items={actions}
          busy
        />
        <DropdownMenu track="chat.menu.label" label="Disabled" items={actions} disabled />
        <DropdownMenu
          track="sidebar.newChat"
          label={text("sidebar.newChat")}
          variant="primary"
          items={teammates}
          disabled
        />
      </Specimens>
      <Specimens name="Context area">
        <DropdownMenu
          track="chat.menu.label"
          label={text("chat.menu.label")}
          contextDescription={text("chat.menu.details")}
          items={actions}
          contextContent={
            <p className="rounded-lg border border-strong border-dashed p-space-16 text-secondary text-small">
              {text("sidebar.projects.empty.title")}
            </p>
          }
        />
      </Specimens>
      <Specimens name="Options">
        <div
          role="menubar"
          aria-label={text("engines.field.model")}
          className="w-aside rounded-lg border border-subtle bg-surface p-space-4"
        >
          <MenuOption
            track="engines.field.model"
            label={text("engines.field.automatic")}
            checked
            onChoose={() => {}}
          />
          <MenuOption
            track="engines.field.model"
            label="Codex"
            checked={false}
            tag={text("chat.engineMenu.outOfQuota")}
            tagTone="neutral"
            mutedDescription={text("chat.engineMenu.outOfQuota")}
            onChoose={() => {}}
          />
          <MenuOption
            track="engines.field.model"
            label="OpenCode"
            checked={false}
            tag={text("chat.engineMenu.fast")}
            onChoose={() => {}}
          />
        </div>
      </Specimens>
      {deleting && <FailingRemoval onClose={() => setDeleting(false)} />}
    </Section>
  );
}
