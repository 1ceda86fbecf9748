/**
 * The files that the person pastes. Spreadsheets and the like give a picture of what was copied beside its text: the text
 * is what was meant. Where it only says what the files are called, they are.
 */
export function pastedFiles(copied: Pick<DataTransfer, "files" | "getData">): readonly File[] {
  const files = [...copied.files];
  const lines = copied.getData("text/plain").split(/\r?\n/);
  const isNames = lines.every((line) => line.trim() === "" || files.some(({ name }) => isNameOf(line, name)));
  return isNames ? files : [];
}

const isNameOf = (line: string, name: string): boolean =>
  [name, encodeURIComponent(name)].some((written) => line.trim().endsWith(written));
