import { useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { Avatar } from "../ui/avatar";
import { BaseButton, Button, IconButton, LINK_BUTTON_CLASSES } from "../ui/button";
import { Icon } from "../ui/icon";
import { NavLink } from "../ui/nav-link";
import { Section, Specimens } from "./specimens";

const VARIANTS = ["primary", "secondary", "ghost", "floating", "danger"] as const;
const PICTURE = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 2 2"><path fill="teal" d="M0 0h2v2H0z"/><path fill="gold" d="M0 2 2 0v2z"/></svg>',
)}`;

export function ButtonSpecimens() {
  const { text } = useI18n();
  return (
    <Section title="Buttons">
      {VARIANTS.map((variant) => (
        <Specimens key={variant} name={variant}>
          <Button variant={variant} track="common.save" size="lg">
            {text("sidebar.newChat")}
          </Button>
          <Button variant={variant} track="common.save" trailingIcon="arrow-up">
            {text("common.save")}
          </Button>
          <Button variant={variant} track="common.save" size="sm">
            {text("common.tryAgain")}
          </Button>
          <Button variant={variant} track="common.save" busy keepFocusWhileBusy>
            {text("common.save")}
          </Button>
          <Button variant={variant} track="common.save" disabled>
            {text("common.save")}
          </Button>
        </Specimens>
      ))}
      <Specimens name="Busy in place">
        <SavingButton />
        <Button variant="secondary" track="common.close" availableReadOnly>
          {text("common.close")}
        </Button>
      </Specimens>
      <Specimens name="Icon buttons">
        <Button variant="icon" track="common.close" label={text("common.close")}>
          <Icon name="x" />
        </Button>
        <IconButton icon="search" label={text("sidebar.allProjects")} track="sidebar.allProjects" />
        <IconButton
          icon="bell"
          label={text("sidebar.activity")}
          track="sidebar.activity"
          attention={text("sidebar.needsYou")}
          attentionSurface="canvas"
        />
        <IconButton
          icon="trash"
          label={text("project.secrets.remove")}
          track="project.secrets.remove"
          disabled
        />
      </Specimens>
      <Specimens name="Links">
        <BaseButton track="common.dismiss" className={LINK_BUTTON_CLASSES}>
          {text("common.dismiss")}
        </BaseButton>
        <NavLink href="#icons" track={null} className="text-accent-text underline">
          {text("sidebar.allProjects")}
        </NavLink>
        <NavLink
          href="#buttons"
          track="project.overview.add"
          className="rounded-md border border-strong px-space-12 py-space-6 text-small"
        >
          {text("project.overview.add")}
        </NavLink>
      </Specimens>
      <Specimens name="Avatars">
        <Avatar initial="M" size="sm" />
        <Avatar initial="P" />
        <Avatar initial="O" size="card" />
        <Avatar initial="M" size="header" />
        <span className="flex rounded-lg bg-surface p-space-12">
          <Avatar initial="M" size="pair" />
          <span className="-ml-space-6">
            <Avatar initial="P" size="pair" />
          </span>
        </span>
        <Avatar initial="M" size="card" picture={PICTURE} />
      </Specimens>
    </Section>
  );
}

function SavingButton() {
  const { text } = useI18n();
  const [saving, setSaving] = useState(false);
  return (
    <Button
      variant="primary"
      track="common.save"
      busy={saving}
      busyLabel={text("status.working")}
      keepFocusWhileBusy
      onClick={() => {
        setSaving(true);
        setTimeout(() => setSaving(false), 1500);
      }}
    >
      {text("common.save")}
    </Button>
  );
}
