import type { ShownTextMenu, TextMenuDeed } from "../window/bridge-messages";
import { COLORS } from "./colors";

declare const menu: ShownTextMenu;
/** The bridge's world does what was chosen. */
declare function chooseFromMenu(deed: TextMenuDeed): void;

const STYLE = `
section {
  ${COLORS}
  min-width: 200px; max-width: 360px; padding: 4px; box-sizing: border-box; user-select: none;
  font: 13px/1.5 system-ui, sans-serif; color: var(--text); background: var(--back); border: 1px solid var(--line);
  border-radius: 10px; box-shadow: 0 12px 32px light-dark(rgb(0 0 0 / 0.12), rgb(0 0 0 / 0.5));
}
div { display: flex; align-items: center; min-height: 32px; padding: 0 10px; border-radius: 6px; cursor: default; }
.correct { font-weight: 650; }
.chosen { background: var(--raised); }
[aria-disabled="true"] { color: var(--weak); opacity: 0.7; }
output { position: absolute; width: 1px; height: 1px; overflow: hidden; clip-path: inset(50%); }
hr { border: 0; border-top: 1px solid var(--line); margin: 4px 0; }
`;

const words = menu.words;
const host = document.createElement("mivo-text-menu");
const shadow = host.attachShadow({ mode: "closed" });
const sheet = new CSSStyleSheet();
sheet.replaceSync(STYLE);
shadow.adoptedStyleSheets = [sheet];
const list = document.createElement("section");
list.role = "menu";
// The focus stays in the text field, so this is how a screen reader hears what is chosen.
const spoken = document.createElement("output");
spoken.ariaLive = "assertive";
shadow.append(list, spoken);

const items: HTMLElement[] = [];
const isAvailable = (item: HTMLElement | undefined) => item?.ariaDisabled !== "true";

function add(text: string, deed: TextMenuDeed, isEnabled = true): void {
  const item = document.createElement("div");
  item.role = "menuitem";
  item.textContent = text;
  item.className = deed[0];
  item.ariaDisabled = String(!isEnabled);
  item.onclick = () => {
    if (!isEnabled) return;
    close();
    chooseFromMenu(deed);
  };
  item.onpointerenter = () => choose(item);
  items.push(item);
  list.append(item);
}
const addLine = () => list.append(document.createElement("hr"));
const choose = (chosen: HTMLElement | undefined) => {
  spoken.textContent = chosen?.textContent ?? "";
  for (const item of items) item.classList.toggle("chosen", item === chosen && isAvailable(item));
};

const isSelected = String(getSelection()) !== "";
const canDo = (command: string) => document.queryCommandEnabled(command);
for (const correction of menu.corrections) add(correction, ["correct", correction]);
if (menu.corrections.length > 0) addLine();
if (menu.isEditable) {
  add(words.undo, ["edit", "undo"], canDo("undo"));
  add(words.redo, ["edit", "redo"], canDo("redo"));
  addLine();
  add(words.cut, ["edit", "cut"], isSelected);
}
if (menu.link) add(words.copyAddress, ["copy-address", menu.link]);
else add(words.copy, ["edit", "copy"], isSelected);
if (menu.isEditable) {
  add(words.paste, ["edit", "paste"]);
  addLine();
  add(words.selectAll, ["edit", "selectAll"]);
}

const open = new AbortController();
const { signal } = open;
function close(): void {
  open.abort();
  host.remove();
}
const isInside = (event: Event) => event.composedPath().includes(host);
const closeOutside = (event: Event) => isInside(event) || close();
for (const name of ["pointerdown", "wheel", "contextmenu"])
  addEventListener(name, closeOutside, { capture: true, signal });
for (const name of ["blur", "resize"])
  addEventListener(name, (event) => event.target === window && close(), { signal });
// The text field keeps the focus, and what is selected in it.
host.addEventListener("mousedown", (event) => event.preventDefault());
host.addEventListener("contextmenu", (event) => event.preventDefault());
addEventListener(
  "keydown",
  (event) => {
    const available = items.filter(isAvailable);
    const at = available.findIndex((item) => item.classList.contains("chosen"));
    if (event.key === "ArrowDown") choose(available[(at + 1) % available.length]);
    else if (event.key === "ArrowUp") choose(available.at(at < 0 ? -1 : at - 1));
    else if (event.key === "Enter" && at >= 0) available[at]?.click();
    else {
      close();
      if (event.key !== "Escape") return;
    }
    event.preventDefault();
    event.stopImmediatePropagation();
  },
  { capture: true, signal },
);

host.popover = "manual";
// What lies outside an open dialog cannot be reached.
([...document.querySelectorAll("dialog:modal")].at(-1) ?? document.body).append(host);
// The page's own styles reach this element, and nothing inside it.
Object.assign(host.style, {
  position: "fixed",
  inset: "auto",
  margin: 0,
  padding: 0,
  border: 0,
  background: "none",
  overflow: "visible",
});
host.showPopover();
const { width, height } = host.getBoundingClientRect();
host.style.left = `${Math.max(0, Math.min(menu.x, innerWidth - width))}px`;
host.style.top = `${menu.y + height <= innerHeight ? menu.y : Math.max(0, menu.y - height)}px`;
