import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { rename } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { moveToTrash } from "./trash";

vi.mock("node:fs/promises", { spy: true });

it.runIf(process.platform === "linux")(
  "takes a folder to a trash on another disk, with its links as they are",
  async () => {
    const home = mkdtempSync(join(tmpdir(), "mivo-trash-"));
    const folder = join(home, "chat");
    mkdirSync(folder);
    writeFileSync(join(folder, "notes.txt"), "Work");
    writeFileSync(join(home, "private.txt"), "Not the chat's");
    symlinkSync("../private.txt", join(folder, "link"));
    vi.mocked(rename).mockRejectedValueOnce(Object.assign(new Error("another disk"), { code: "EXDEV" }));
    await moveToTrash(folder, { HOME: home });
    const files = join(home, ".local/share/Trash/files/chat");
    expect([existsSync(folder), readFileSync(join(files, "notes.txt"), "utf8")]).toEqual([false, "Work"]);
    expect([existsSync(join(files, "link")), existsSync(join(home, "private.txt"))]).toEqual([false, true]);
    rmSync(home, { recursive: true });
  },
);
