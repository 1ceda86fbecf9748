import { featureOff } from "../device/bridge";
import { aiAppName } from "../engines/apps/names";
import { quotaNotice } from "../engines/apps/quota-notice";
import type { EngineEligibility, EngineLogin } from "../engines/eligibility";
import type { MessageKey } from "../i18n/catalogs/en/index";
import type { I18n } from "../i18n/use-i18n";
import { navigate } from "../router/router";
import type { BannerAction } from "../ui/banner";
import type { BannerSpec } from "../ui/banner-spec";

// What a person is told before they start a chat that cannot start, and what they can do about it.

/** What leads to signing in to an AI app is missing where Mivo cannot set it up. */
export const withEngineSetup = <Value>(value: Value): Value | null =>
  featureOff("engineSetup") ? null : value;

/** The way to the settings that could end the reason; null where they would not help or cannot be changed. */
export function openEnginesAction(reason: MessageKey, isReadOnly: boolean): (() => void) | null {
  const isOpen = reason === "newChat.ineligible.notFound" || !(isReadOnly || featureOff("engineSettings"));
  return isOpen ? () => navigate("#/settings/engines") : null;
}

interface NotReadyContext {
  /** The coworker's name. */
  readonly agent: string;
  /** The chosen AI app; "" where Mivo chooses. */
  readonly engine: string;
  readonly isReadOnly: boolean;
  /** Opens the choice of AI app and model. */
  readonly onOpenPicker: () => void;
  /** Looks whether the quota is back. */
  readonly onCheckQuota: () => void;
}

/** Says why no chat can start with the AI app; null where one can. */
export function notReadyBanner(
  i18n: I18n,
  engines: EngineEligibility,
  { agent, engine, isReadOnly, onOpenPicker, onCheckQuota }: NotReadyContext,
): BannerSpec | null {
  const { text } = i18n;
  const { reason, limit, alternatives } = engines;
  if (reason === null) return null;
  if (limit)
    return quotaNotice(i18n, {
      agent,
      limit,
      short: true,
      onOpenPicker,
      onRetry: onCheckQuota,
      alternatives: engine === "" || isReadOnly ? [] : alternatives,
    });
  const {
    title,
    key = "newChat.ineligible.title",
    detail,
  } = notReadyTexts(i18n, reason, engines, agent, engine);
  const [action, ...others] = logInActions(text, engines);
  const openEngines = action ? null : openEnginesAction(reason, isReadOnly);
  return {
    tone: "neutral",
    icon: "info",
    title,
    ...(detail !== null && { detail }),
    ...(action && { action }),
    ...(others.length > 0 && { alternatives: others }),
    ...(openEngines && {
      action: {
        label: text("newChat.ineligible.openEngines"),
        track: "newChat.ineligible.openEngines",
        variant: "primary",
        onClick: openEngines,
      },
    }),
    report: { title, code: reason, key },
  };
}

interface NotReadyTexts {
  readonly title: string;
  readonly key?: MessageKey;
  readonly detail: string | null;
}

function notReadyTexts(
  { text, formatList }: I18n,
  reason: MessageKey,
  { login, automaticLogins }: EngineEligibility,
  agent: string,
  engine: string,
): NotReadyTexts {
  if (reason === "newChat.ineligible.selectionPending")
    return { title: text("newChat.selectionPending.title"), detail: text(reason) };
  if (engine === "") {
    if (automaticLogins.length === 0)
      return { title: text("newChat.noEnabled.title"), detail: text("newChat.noEnabled.body") };
    const key = "newChat.ineligible.autoSignIn";
    const names = formatList(automaticLogins.map(({ name }) => name));
    return { title: text(key, { engines: names }), key, detail: null };
  }
  const app = aiAppName(engine);
  if (!login) return { title: app, detail: text(reason, { app }) };
  const title = text("newChat.ineligible.title", { agent, engine: app });
  if (login.busy) return { title, detail: text("setup.chooseEngines.state.waitingForLogin") };
  return { title, detail: withEngineSetup(text("newChat.ineligible.body")) };
}

/** Says which app it is about, where Mivo can do more than to look. */
export const logInLabel = (
  text: I18n["text"],
  { name, label }: Pick<EngineLogin, "name" | "label">,
): string =>
  label === "engines.signedOut.signIn" ? text("newChat.ineligible.logIn", { engine: name }) : text(label);

function logInActions(
  text: I18n["text"],
  { login, automaticLogins }: EngineEligibility,
): readonly BannerAction[] {
  const offered = withEngineSetup([...(login ? [login] : []), ...automaticLogins]) ?? [];
  return offered.map(({ busy, start, ...login }, index) => ({
    label: logInLabel(text, login),
    track: "newChat.ineligible.logIn",
    variant: index === 0 ? "primary" : "secondary",
    busy,
    onClick: start,
  }));
}
