import { expect, it } from "vitest";
import { readShellLine } from "../../../../../platform/runtime/src/permissions/shell-line";
import { classifyShellCommand, READ_ONLY_INTENTS } from "./classify";

/** Command lines that start in /p, and what they do as "intent file:path" or "intent folder:path". */
const bash: readonly [line: string, ...actions: string[]][] = [
  ["ls -la src", "list folder:/p/src"],
  ["cat README.md | grep foo", "read file:/p/README.md"],
  ["cat a.txt | tee b.txt", "read file:/p/a.txt", "write file:/p/b.txt"],
  ["cd sub && rm -rf build dist", "delete file:/p/sub/build", "delete file:/p/sub/dist"],
  ["echo hi > out.txt 2>&1", "write file:/p/out.txt"],
  ["echo hi 2>/dev/null"],
  ["make &> log.txt", "script folder:/p", "write file:/p/log.txt"],
  ["wc -l < in.txt", "read file:/p/in.txt"],
  ["exec 3<&$fd", "other folder:/p"],
  ["pushd sub && rm a && popd && rm b", "delete file:/p/sub/a", "delete file:/p/b"],
  ["cd - && rm a", "delete file:~-/a"],
  ["ls | cat - a", "list folder:/p", "read file:/p/a"],
  ["git -C repo log --oneline", "history folder:/p/repo"],
  ["git branch", "history folder:/p"],
  ["git branch -D old", "other folder:/p"],
  ["git", "other folder:/p"],
  ["grep -rn -A 3 foo src", "search folder:/p/src"],
  ["grep -e foo src", "search folder:/p/src"],
  ["rg --files src", "search folder:/p/src"],
  ["head -n5 a.txt; head -n 5 a.txt", "read file:/p/a.txt"],
  ["sed -i 's/a/b/' file.txt", "write file:/p/file.txt"],
  ["sed -i '' -e 's/a/b/' file.txt", "write file:/p/file.txt"],
  ["sed -i '' 's/a/b/' file.txt", "write file:/p/file.txt"],
  ["sed -n '1,5p' file.txt", "read file:/p/file.txt"],
  ["sed 's/a/b/g; /x/,$d' file.txt", "read file:/p/file.txt"],
  ["sed 's/a/b/w out' file.txt", "other folder:/p"],
  ["sed -f script file.txt", "other folder:/p"],
  ["sort -o out.txt in.txt", "read file:/p/in.txt", "write file:/p/out.txt"],
  ["find . -name '*.md'", "search folder:/p/."],
  ["find src -type f -delete", "delete folder:/p/src"],
  ["find . -exec rm {} \\;", "other folder:/p/."],
  ["find -fprint out.txt", "write file:/p/out.txt"],
  ["npm install && npm run build", "install folder:/p", "script folder:/p"],
  ["yarn", "install folder:/p"],
  ["uv run x", "script folder:/p"],
  ["python -m pip install x", "install folder:/p"],
  ["python -c 'print(1)'", "other folder:/p"],
  ["FOO=1 ./deploy.sh", "other folder:/p"],
  ["foo=1"],
  ["FOO=1", "other folder:/p"],
  ["tar -czf a.tgz dir", "other folder:/p"],
  ["cp a.txt b.txt", "write file:/p/b.txt"],
  ["mv 'old name' new", "move file:/p/old name"],
  ["mv a b /etc", "move file:/p/a", "move file:/p/b", "write file:/etc"],
  ["cp -t /etc a ../b", "read file:/p/../b", "write file:/etc"],
  ["ls | cat /etc/passwd", "list folder:/p", "read file:/etc/passwd"],
  ["ls | head", "list folder:/p"],
  ["cat a ~/.ssh/id_rsa", "read file:/p/a", "read file:~/.ssh/id_rsa"],
  ["uniq a b", "read file:/p/a", "write file:/p/b"],
  ["truncate -s 0 f", "write file:/p/f"],
  ["touch -r a b", "write file:/p/b"],
  ["chmod 600 a", "write file:/p/a"],
  ["git log --oneline -5 -- src", "history folder:/p"],
  ["rm \\\n  a.txt", "delete file:/p/a.txt"],
  ["x='$(rm b)'; echo \u0024{x@P}", "other folder:/p"],
  ["rm /etc/hosts # and more", "delete file:/etc/hosts"],
  ["echo $(date) >> log.txt", "write file:/p/log.txt", "other folder:/p"],
  ["rm it's", "delete file:/p/its", "other folder:/p"],
  ["echo 'a # `b` $(c)' a#b"],
  // The text for a file is no command, whatever it says.
  ["cat > a.md <<'EOF'\nrm b\nEOF\nrm c", "write file:/p/a.md", "delete file:/p/c", "other folder:/p"],
  // Here "<<" shifts bits, and what follows is a command.
  ["echo $((1<<2))\nrm a\n2", "delete file:/p/a", "other folder:/p"],
];

const powershell: typeof bash = [
  ["Get-ChildItem -Path C:\\proj -Recurse", "list folder:C:\\proj"],
  ["Remove-Item -Path a.txt,b.txt -Force", "delete file:/p/a.txt", "delete file:/p/b.txt"],
  ["Set-Location sub; Get-Content 'it''s.txt'", "read file:/p/sub/it's.txt"],
  ["Write-Output x > $null"],
  ["Select-String -Pattern foo -Path *.txt", "search folder:/p/*.txt"],
  ['& "C:\\Tools\\run.exe" -x', "other folder:/p"],
  ["Get-Content `\r\n a.txt", "read file:/p/a.txt"],
  ["ls | ForEach-Object { $_ }", "other folder:/p"],
  ["Copy-Item a -Destination C:\\Windows", "write file:C:\\Windows"],
  ["Remove-Item x -Verbose -Path C:\\Windows", "delete file:C:\\Windows", "delete file:/p/x"],
  ["Remove-Item x -Unheard C:\\Windows", "other folder:/p"],
];

const described = (line: string, isPowershell: boolean) =>
  classifyShellCommand(line, isPowershell, "/p").actions.map(
    ({ intent, target }) => `${intent} ${target.kind}:${target.path}`,
  );

it.each(bash)("explains %j", (line, ...actions) => {
  expect(described(line, false)).toEqual(actions);
});

it.each(powershell)("explains %j of PowerShell", (line, ...actions) => {
  expect(described(line, true)).toEqual(actions);
});

// People say yes by these words, so they must not sound more harmless than what the Runtime asks about.
it.each([
  "cat a >&1b",
  "cat a >|1",
  "cat a &> b",
  "cat a 1<>b",
  "cat a\nrm b",
  "cat a&rm b",
  "cat <(rm b)",
  'cat "$(rm b)"',
  "cat a\r#|rm b",
  "cat a\u00a0#|rm b",
  "cat <<EOF\n$(rm b)\nEOF",
  "cat <<'E' ; rm b\nE",
  "r\\m b",
  "ls | xargs rm",
  "if true; then rm b; fi",
  "x() { rm b; }; x",
  "sed -i s/a/b/ c",
  "git diff --output=b",
  "git -c core.pager='rm b' log",
  "tree -o b",
  "rg --pre ./b a",
  "/tmp/ls",
  "PATH=/tmp:$PATH; ls",
  "LD_PRELOAD=./b ls",
  "cat {a,$(rm b)}",
  "PS4='$(rm b)'; set -x; true",
])("makes no less of %j than the judge does", (line) => {
  const { touches, isOpaque } = readShellLine(line, ["/p"], {});
  expect(isOpaque || touches.some(({ act }) => act !== "read")).toBe(true);
  const { actions } = classifyShellCommand(line, false, "/p");
  expect(actions.map(({ intent }) => intent).filter((intent) => !READ_ONLY_INTENTS.has(intent))).not.toEqual(
    [],
  );
});

it.each([
  ["ls", "/p"],
  ["cd sub && echo hi && rm a", "/p/sub"],
  ["cd sub; cd /other; echo x", "/other"],
  ["echo x > a; cd sub; rm b", "/p"],
])("tells where %j first acts", (line, folder) => {
  expect(classifyShellCommand(line, false, "/p").folder).toBe(folder);
});
