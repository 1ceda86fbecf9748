/*
 * Builds the settings row about browsers and the dialog it opens, made of up to three sections:
 * the browsers already allowed, links to browser extensions, and the macOS permissions. The first
 * and last get their data through `./computer-use`, whose functions answer with a failed result
 * instead of throwing, so each section turns a failure into a state of its own and draws an alert
 * from it. The extension links come from a constant and need no bridge. No state is shared between
 * the sections.
 */
import type { ComputerUsePermissionState, RememberedBrowsers } from "@mivo/shared/bridge/computer-use";
import { type ReactNode, useCallback, useEffect, useId, useState } from "react";
import { bridgeOf } from "../device/bridge";
import { isMac } from "../device/platform";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { Button } from "../ui/button";
import { AlertLine } from "../ui/dialog";
import { Icon } from "../ui/icon";
import { IconTile } from "../ui/icon-tile";
import { useListFocus } from "../ui/list-focus";
import { NavLink } from "../ui/nav-link";
import { LIST_CARD_CLASSES } from "../ui/page-classes";
import { SettingsDialog } from "../ui/settings-dialog";
import { SettingsRow } from "../ui/settings-row";
import { CLAUDE_EXTENSION_URL } from "./claude-extension";
import {
  listComputerUseBrowsers,
  readComputerUsePermissions,
  removeComputerUseBrowser,
  restartComputerUse,
} from "./computer-use";
import { EngineIconTile } from "./list/icon";

/**
 * `engine` serves as the React key of a row and `browser` as the key of a link within it, so an
 * engine may stand here once, and a browser once for each engine. Another browser for the same
 * engine belongs in `links`, not in a second entry.
 */
const BROWSER_EXTENSIONS = [
  {
    engine: "claude",
    name: "Claude",
    links: [
      { browser: "Chrome", url: CLAUDE_EXTENSION_URL },
      { browser: "Edge", url: CLAUDE_EXTENSION_URL },
    ],
  },
];

const LIST_CLASSES = `${LIST_CARD_CLASSES} overflow-hidden`;

interface SectionProps {
  readonly title: MessageKey;
  readonly children: ReactNode;
}

/**
 * Several sections stand in one dialog, so the heading's id comes from `useId`, which differs for
 * each instance. `aria-labelledby` then gives each region the name of its own heading.
 */
function Section({ title, children }: SectionProps) {
  const { text } = useI18n();
  const id = useId();
  return (
    <section aria-labelledby={id} className="flex flex-col gap-space-8">
      <h3 id={id} className="font-semibold">
        {text(title)}
      </h3>
      {children}
    </section>
  );
}

/**
 * The spinning icon says nothing to a screen reader, so the status role and the hidden text carry
 * the message. It is used for the whole list as well as for a single permission.
 */
function LoadingMark() {
  const { text } = useI18n();
  return (
    <span role="status" className="flex min-h-control items-center text-secondary">
      <Icon name="loader" className="animate-spin" />
      <span className="sr-only">{text("health.checking")}</span>
    </span>
  );
}

/** Which browsers coworkers may use, and what belongs to that. */
export function BrowsersSetting() {
  const { text } = useI18n();
  // The dialog is mounted only while this is true. Closing it therefore drops the state of its
  // sections, and opening it again reads browsers and permissions afresh.
  const [isOpen, setIsOpen] = useState(false);
  const title = text("settings.browsers.title");
  // Without this function on the bridge, `callComputerUse` throws, so the two sections that depend
  // on it are left out instead of showing an error. The extension links stay.
  const hasScreen = bridgeOf()?.computerUse !== undefined;
  return (
    <div className={LIST_CLASSES}>
      <SettingsRow icon="globe" label={title}>
        <Button
          variant="secondary"
          size="sm"
          track="settings.browsers.title"
          haspopup="dialog"
          expanded={isOpen}
          onClick={() => setIsOpen(true)}
        >
          {title}
        </Button>
      </SettingsRow>
      {isOpen && (
        <SettingsDialog title={title} width="wide" onClose={() => setIsOpen(false)}>
          {hasScreen && <AllowedBrowsers />}
          <BrowserExtensions />
          {hasScreen && isMac() && <ComputerUsePermissions />}
        </SettingsDialog>
      )}
    </div>
  );
}

/**
 * Taken from the shared type's list, so that a change to the protocol shows up here as a type
 * error.
 */
type Browser = RememberedBrowsers["browsers"][number];

/** The browsers that the person allowed, each until they take that back. */
export function AllowedBrowsers() {
  const { text } = useI18n();
  // Holds either the list or a word for why there is none. Strings have a length too, so the check
  // for an empty list below relies on both words not being empty: "loading" has length 7 and
  // "failed" 6, and only a real empty list gives 0.
  const [browsers, setBrowsers] = useState<readonly Browser[] | "loading" | "failed">("loading");
  // The key of the browser whose removal is under way. There is one at a time for the whole list.
  const [removing, setRemoving] = useState<string | null>(null);
  // The browser whose removal failed last, kept whole because the alert needs its name. The alert
  // stays until a later removal succeeds, or names another browser if that one fails too.
  const [kept, setKept] = useState<Browser | null>(null);
  // The ref goes on a wrapper that stays mounted when the list inside it disappears, as it does
  // after the last browser is removed.
  const list = useListFocus();

  // Must keep its identity between renders, because the effect below depends on it: a new function
  // each time would start a new reading after each render, and each reading renders again. The
  // retry button calls it as well.
  const load = useCallback(async () => {
    setBrowsers("loading");
    const reading = await listComputerUseBrowsers();
    setBrowsers(reading.ok ? reading.value : "failed");
  }, []);
  useEffect(() => void load(), [load]);

  async function remove(browser: Browser) {
    // Ignores clicks on other rows while one removal runs. The filter further down works on the
    // list of this render: with A and B removed at the same time, both would start from [A, B],
    // and the one that ends last would bring the other back.
    if (removing !== null || typeof browsers === "string") return;
    setRemoving(browser.key);
    const isRemoved = await removeComputerUseBrowser(browser.key);
    // Reached on failure too, since the call resolves to false instead of rejecting. Otherwise the
    // guard above would block all further removals.
    setRemoving(null);
    setKept(isRemoved ? null : browser);
    // Drops the row locally; calling `load` would replace the whole list with the loading mark.
    if (isRemoved) setBrowsers(browsers.filter(({ key }) => key !== browser.key));
  }

  return (
    <Section title="settings.browsers.allowed.title">
      {browsers === "loading" && <LoadingMark />}
      {browsers === "failed" && (
        <div className="flex flex-wrap items-center justify-between gap-space-8">
          <AlertLine>{text("settings.browsers.allowed.loadFailed")}</AlertLine>
          <Button variant="secondary" size="sm" track="common.tryAgain" onClick={() => void load()}>
            {text("common.tryAgain")}
          </Button>
        </div>
      )}
      {browsers.length === 0 && (
        <p className="text-secondary text-small">{text("settings.browsers.allowed.empty")}</p>
      )}
      <div ref={list} className="contents">
        {typeof browsers !== "string" && browsers.length > 0 && (
          <ul className={LIST_CLASSES}>
            {browsers.map((browser) => (
              <AllowedBrowserRow
                key={browser.key}
                browser={browser}
                busy={removing === browser.key}
                onRemove={() => void remove(browser)}
              />
            ))}
          </ul>
        )}
      </div>
      {kept && (
        <AlertLine>{text("settings.browsers.allowed.removeFailed", { browser: kept.name })}</AlertLine>
      )}
    </Section>
  );
}

interface AllowedBrowserRowProps {
  readonly browser: Browser;
  readonly busy: boolean;
  readonly onRemove: () => void;
}

/**
 * The visible word is the same in each row, so the button's label adds the browser's name to tell
 * them apart for a screen reader.
 */
function AllowedBrowserRow({ browser: { name }, busy, onRemove }: AllowedBrowserRowProps) {
  const { text } = useI18n();
  const remove = text("settings.browsers.allowed.remove");
  return (
    <li>
      <SettingsRow icon="globe" label={name} inlineTrailing>
        <Button
          variant="secondary"
          size="sm"
          track="settings.browsers.allowed.remove"
          label={`${remove} ${name}`}
          busy={busy}
          keepFocusWhileBusy
          onClick={onRemove}
        >
          {remove}
        </Button>
      </SettingsRow>
    </li>
  );
}

/** Where to get what an AI app needs in the person's browser. */
export function BrowserExtensions() {
  const { text } = useI18n();
  return (
    <Section title="engines.extensions.title">
      <ul className={LIST_CLASSES}>
        {BROWSER_EXTENSIONS.map(({ engine, name, links }) => (
          <li
            key={engine}
            className="flex min-h-row flex-wrap items-center gap-x-space-12 gap-y-space-4 px-space-14 py-space-8"
          >
            <EngineIconTile engine={engine} small />
            <span className="flex-1 font-semibold">{name}</span>
            <span className="ml-auto flex gap-space-12">
              {links.map(({ browser, url }) => (
                <NavLink
                  key={browser}
                  href={url}
                  external
                  track="engines.extensions.get"
                  title={url}
                  label={text("engines.extensions.get", { engine: name, browser })}
                  className="mivo-touch flex items-center gap-space-4 font-semibold text-accent-text text-small hover:underline"
                >
                  {browser}
                  <Icon name="external-link" size={13} />
                </NavLink>
              ))}
            </span>
          </li>
        ))}
      </ul>
    </Section>
  );
}

/** Null where the system has no such permissions. */
type PermissionsState =
  Omit<Extract<ComputerUsePermissionState, { readonly kind: "macos" }>, "kind"> | "loading" | "failed" | null;

/** What macOS has to allow before a coworker can see the screen and use other apps. */
export function ComputerUsePermissions() {
  const [state, setState] = useState<PermissionsState>("loading");
  // Reads once when mounted. A permission granted while the dialog is open shows up only after it
  // is opened again.
  useEffect(() => {
    void readComputerUsePermissions().then((reading) => {
      if (!reading.ok) setState("failed");
      else setState(reading.value.kind === "macos" ? reading.value : null);
    });
  }, []);
  return <PermissionsSection state={state} />;
}

export function PermissionsSection({ state }: { readonly state: PermissionsState }) {
  const { text } = useI18n();
  // An object only once the permissions were read. While loading it is null, so both rows get
  // `undefined` and show that they are being checked.
  const known = state === null || typeof state === "string" ? null : state;
  // One missing permission is enough: accessibility true and screen recording false gives true.
  // While nothing is known it stays false, so no help appears too early.
  const isMissing = known !== null && !(known.accessibility && known.screenRecording);
  return (
    <Section title="settings.browsers.computer.title">
      {state === "failed" && <AlertLine>{text("settings.browsers.computer.checkFailed")}</AlertLine>}
      {(known || state === "loading") && (
        <dl className={LIST_CLASSES}>
          <PermissionRow name="settings.browsers.computer.screenRecording" allowed={known?.screenRecording} />
          <PermissionRow name="settings.browsers.computer.accessibility" allowed={known?.accessibility} />
        </dl>
      )}
      {isMissing && (
        <div className="flex flex-col gap-space-4 text-secondary text-small">
          <p>{text("settings.browsers.computer.screenHelp")}</p>
          <p>{text("settings.browsers.computer.accessibilityHelp")}</p>
        </div>
      )}
      {known?.restart && (
        <div
          role="status"
          className="flex flex-wrap items-center justify-between gap-space-8 rounded-lg border border-subtle px-space-14 py-space-10"
        >
          <span className="flex items-center gap-space-12">
            <IconTile icon="rotate-ccw" />
            {text("chat.computerUseRestart.title")}
          </span>
          <Button
            variant="primary"
            size="sm"
            track="chat.computerUseRestart.restart"
            onClick={() => void restartComputerUse()}
          >
            {text("chat.computerUseRestart.restart")}
          </Button>
        </div>
      )}
    </Section>
  );
}

interface PermissionRowProps {
  readonly name: MessageKey;
  /** Not known yet where it is left out. */
  readonly allowed: boolean | undefined;
}

/**
 * Compares with `undefined` instead of testing for falsy, because false is an answer of its own:
 * it reads as not allowed, while `undefined` shows the loading mark.
 */
function PermissionRow({ name, allowed }: PermissionRowProps) {
  const { text } = useI18n();
  return (
    <div
      aria-busy={allowed === undefined}
      className="flex min-h-row items-center justify-between gap-space-16 px-space-14"
    >
      <dt className="font-semibold">{text(name)}</dt>
      <dd className="text-secondary text-small">
        {allowed === undefined ? (
          <LoadingMark />
        ) : (
          text(allowed ? "settings.browsers.computer.allowed" : "settings.browsers.computer.notAllowed")
        )}
      </dd>
    </div>
  );
}
