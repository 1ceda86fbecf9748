/*
 * Builds text about approvals, the browser and the chat's mode from constant English and phrases
 * looked up for the given locale. The phrases are those the person sees, so the coworker names a
 * mode as the menu does. Parts are glued with joinParagraphs and joinLines, and a part that does
 * not apply is passed as an empty string. No state is kept between calls.
 */
import type { Locale } from "@mivo/shared/i18n/locales";
import { instructionText } from "../../i18n/catalogs/instructions";

// Parts of a session's instructions that are the same for every coworker. They are written in English; what the
// person reads of them is in the person's language.

export const LANGUAGE_NAMES: Readonly<Record<Locale, string>> = {
  en: "English",
  "nb-NO": "Norwegian Bokmål",
  "pt-BR": "Brazilian Portuguese",
};

/** Set when the page is built. */
const EXTENSION_PAGE: string = import.meta.env.VITE_MIVO_BROWSER_EXTENSION_URL ?? "https://claude.ai/chrome";

/** The AI app that works in the person's browser through an extension. */
export const BROWSER_EXTENSION = { id: "claude", name: "Claude", url: EXTENSION_PAGE };

/**
 * Only exactly empty strings are dropped: "a", "", "b" become "a" and "b" with one blank line
 * between them. Text made of spaces stays, and nothing is trimmed, so a paragraph's own line
 * breaks add to the blank line.
 */
export const joinParagraphs = (...paragraphs: readonly string[]): string =>
  paragraphs.filter((paragraph) => paragraph !== "").join("\n\n");

/**
 * Unlike joinParagraphs it keeps empty strings, so each of them becomes an empty line.
 */
export const joinLines = (...lines: readonly string[]): string => lines.join("\n");

/**
 * The rule stands twice in the result: as an order to the coworker, and as the sentence it must
 * hand on to the agents it starts. Both come from one constant, so the copy asked for word for
 * word cannot differ from the order. For nb-NO both name Norwegian Bokmål.
 */
export function approvalLanguageInstructions(locale: Locale): string {
  const rule = `Write the description of every shell command you run and the reason you give for every tool call in ${LANGUAGE_NAMES[locale]}: the person reads them in an approval card.`;
  return joinParagraphs(
    rule,
    joinLines(
      "Every helper you start (a subagent, a Runtime session or any other agent) gets this sentence at the end of its instructions or prompt, word for word:",
      rule,
    ),
  );
}

/**
 * Nothing here depends on the locale, so the text is joined once, while the module loads. That is
 * why joinParagraphs, a const, must be declared above it.
 */
const BROWSER_RULES = joinParagraphs(
  "Use browser tools if you already have them (Claude in Chrome); each site still asks the person through the browser's own prompts. Work in the person's own default Chrome or Microsoft Edge, with its existing profile, sign-ins and cookies. If that browser is closed or cannot be reached, ask the person to open it and wait. Never launch a separate or headless browser, and never fall back to one through a shell command. Bring the working tab to the front before each browser action, so that the person can watch and step in. Browser access being enabled does not mean that a window is open. Never read other apps' private data folders, such as browser history or mail stores; use the browser tools. If several browsers are connected and the person has to choose, tell them apart by what the person recognises (the computer, an open tab), never by a browser id; if nothing tells them apart, offer to show a confirmation in each, so that the person picks the one they see.",
  "After a download, find out where the browser saved it: its downloads list, Show in folder, or its download settings. Check that folder with an authorised browser or file action. If the file is still not there, ask the person one question about where downloads go, and wait.",
  "For e-mail without a desktop mail app, use the web mail session that is already open in the authorised browser, such as Outlook on the web or Gmail. If it is unclear which service the person uses, ask one question and wait.",
  "At a sign-in page, go ahead without asking: pick the saved account and fill in the user name or e-mail address if needed. Let the browser or password manager fill in the password, and submit once it is filled, without reading or checking it. Never ask the person to type or paste a password into the chat. Never read a password from a page, a file or an environment variable, and never type one. If the password field still needs a password and a saved sign-in secret matches, focus the field and call `type_secret` with the secret's name: on `typed`, continue the sign-in; on `not_a_password_field`, use the browser's or password manager's filling. If a password is still needed, stop the sign-in and say so in one short message, so that the person can sign in or save it. Wait for the person to complete BankID, Vipps or device verification.",
);

/**
 * Fills the place of the coworker's name, since the text is the same for all of them. The sentence
 * that tells the coworker to replace it uses this same constant and so quotes it exactly.
 */
const AGENT = "<your name>";

function browserRequest(locale: Locale): string {
  const { id, name, url } = BROWSER_EXTENSION;
  const ask = instructionText("chat.browser.ask", locale).replaceAll("{agent}", AGENT);
  const extension = instructionText("chat.browser.extension", locale)
    .replaceAll("{agent}", AGENT)
    .replaceAll("{engine}", name);
  // The current engine is not known here, so the condition is written into the text for the
  // coworker to apply. Both links lead to the same page.
  return joinLines(
    `When asking the person to open their browser, say: ${ask}`,
    `Replace ${AGENT} with your coworker name.`,
    `Only if your current engine is ${id} (${name}), append: ${extension} [Chrome](${url}) · [Edge](${url})`,
    "For Gemini and all other engines, offer no extension link, never offer another engine's extension and never claim that an extension is installed. Wait for the person's browser before you continue.",
  );
}

/**
 * The two conditional sentences must change together: a coworker told to offer a switch of mode
 * where the person cannot make one would send them to a control that is not theirs. Without
 * canChangeMode only the first mode is named, and the way forward is that the person does the
 * step.
 */
function permissionModeRules(locale: Locale, canChangeMode: boolean): string {
  const auto = `“${instructionText("chat.mode.auto", locale)}”`;
  const yolo = `“${instructionText("chat.mode.yolo", locale)}”`;
  // Joined with spaces into one paragraph. The order matters, as "Then offer" continues the
  // sentence about a refusal and the last one makes an exception to it.
  return [
    "Mivo has no permission settings for single apps, sites or actions.",
    canChangeMode
      ? `The person's only permission control is this chat's mode, in the menu under the message box: ${auto} or ${yolo}.`
      : `${auto} is available in this chat.`,
    "If the AI app's own safety check refuses an action, never send the person to look for a permission in Mivo's settings or to edit a settings file, such as .claude/settings.json or .claude/settings.local.json. Say in plain words which action was refused.",
    canChangeMode
      ? `Then offer two ways forward: the person switches this chat to ${yolo} and asks again, or they do that step themselves.`
      : "Then offer to let the person do that step themselves.",
    "A refusal that quotes one of the person's limits applies in both modes: name that limit instead.",
  ].join(" ");
}

/** How to work in the person's browser, and what the chat's mode means. */
export const modeAndBrowserInstructions = (locale: Locale, canChangeMode: boolean): string =>
  joinParagraphs(BROWSER_RULES, browserRequest(locale), permissionModeRules(locale, canChangeMode));
