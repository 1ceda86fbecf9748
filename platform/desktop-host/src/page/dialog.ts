import type { DialogDeed, Folder, ShownDialog } from "../desktop/dialog-messages";

declare const dialog: ShownDialog;
/** The binding over which the host hears what the person does. */
declare function mivoDialog(text: string): void;

const STYLE = `
:root { color-scheme: light dark; font: 14px system-ui, sans-serif; }
body { margin: 0; height: 100vh; display: flex; flex-direction: column; gap: 12px; padding: 20px; box-sizing: border-box; }
h1 { font-size: 15px; margin: 0; }
p { margin: 0; opacity: 0.75; white-space: pre-wrap; overflow: auto; }
main { flex: 1; min-height: 0; display: flex; flex-direction: column; gap: 8px; }
footer { display: flex; justify-content: flex-end; gap: 8px; }
button, input { font: inherit; padding: 6px 14px; border-radius: 6px; border: 1px solid #8886; }
button.default { background: #2563eb; border-color: #2563eb; color: white; }
button:disabled { opacity: 0.5; }
header { display: flex; gap: 8px; }
header input { flex: 1; min-width: 0; }
ul { flex: 1; margin: 0; padding: 4px; overflow: auto; list-style: none; border: 1px solid #8886; border-radius: 6px; }
li { padding: 5px 8px; border-radius: 4px; cursor: default; user-select: none; }
li[aria-selected="true"] { background: #2563eb; color: white; }
li.folder::after { content: "/"; }
`;

const tell = (...deed: DialogDeed) => mivoDialog(JSON.stringify(deed));

function make<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  values: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...children: readonly Node[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), values);
  element.append(...children);
  return element;
}

addEventListener("DOMContentLoaded", () => {
  document.head.append(make("style", { textContent: STYLE }));
  document.title = dialog.title ?? "Mivo";
  if (dialog.kind === "message") showMessage(dialog);
  else showChooser(dialog);
});

function showMessage(message: Extract<ShownDialog, { kind: "message" }>): void {
  const buttons = message.buttons.map((textContent, index) =>
    make("button", { textContent, onclick: () => tell("press", index) }),
  );
  const main = buttons[message.defaultButton ?? 0];
  main?.classList.add("default");
  onEscape(() => tell("press", message.cancelButton ?? 0));
  document.body.append(
    make(
      "main",
      {},
      make("h1", { textContent: message.message }),
      make("p", { textContent: message.detail ?? "" }),
    ),
    make("footer", {}, ...buttons),
  );
  main?.focus();
}

function showChooser({ properties, startFolder }: Extract<ShownDialog, { kind: "open" }>): void {
  const takesFiles = properties.includes("openFile");
  const takesFolders = properties.includes("openDirectory");
  const takesMany = properties.includes("multiSelections");
  let folder: Folder = { path: startFolder, parent: null, entries: [] };
  let chosen: readonly string[] = [];

  const pathOf = (name: string) =>
    (/[\\/]$/.test(folder.path) ? "" : folder.path.includes("\\") ? "\\" : "/") + name;
  const lookInto = (path: string) => tell("look-into", path);
  const address = make("input", { spellcheck: false, onchange: () => lookInto(address.value) });
  const up = make("button", { textContent: "Up", onclick: () => folder.parent && lookInto(folder.parent) });
  const list = make("ul", { role: "listbox" });
  const choose = make("button", {
    className: "default",
    textContent: takesFolders && !takesFiles ? "Choose folder" : "Open",
    // With nothing marked the folder itself is meant.
    onclick: () => tell("choose", chosen.length > 0 ? chosen : [folder.path]),
  });
  const cancel = make("button", { textContent: "Cancel", onclick: () => tell("choose", []) });
  const create = make("button", {
    textContent: "New folder",
    hidden: !properties.includes("createDirectory"),
    onclick() {
      const name = prompt("Name of the new folder");
      if (name) tell("create-folder", folder.path + pathOf(name));
    },
  });
  onEscape(() => tell("choose", []));

  const mark = (paths: readonly string[]) => {
    chosen = paths;
    choose.disabled = chosen.length === 0 && !takesFolders;
    for (const item of list.children) item.ariaSelected = String(chosen.includes(item.id));
  };

  const show = (next: Folder) => {
    folder = next;
    address.value = next.path;
    up.disabled = next.parent === null;
    list.replaceChildren(
      ...next.entries
        .filter(({ isFolder }) => isFolder || takesFiles)
        .map(({ name, isFolder }) => {
          const id = next.path + pathOf(name);
          const toggled = () =>
            chosen.includes(id) ? chosen.filter((path) => path !== id) : [...chosen, id];
          return make("li", {
            id,
            role: "option",
            className: isFolder ? "folder" : "",
            textContent: name,
            onclick: ({ ctrlKey, metaKey }) => {
              if (isFolder && !takesFolders) return;
              mark(takesMany && (ctrlKey || metaKey) ? toggled() : [id]);
            },
            ondblclick: () => (isFolder ? lookInto(id) : tell("choose", [id])),
          });
        }),
    );
    mark([]);
  };
  // The host calls it with each folder that was asked for.
  Object.assign(globalThis, { show });

  document.body.append(
    make("main", {}, make("header", {}, up, address, create), list),
    make("footer", {}, cancel, choose),
  );
  lookInto(startFolder);
}

function onEscape(cancel: () => void): void {
  addEventListener("keydown", ({ key }) => key === "Escape" && cancel());
}
