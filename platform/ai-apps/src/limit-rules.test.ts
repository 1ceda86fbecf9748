import { expect, it } from "vitest";
import { limitPatterns } from "./limit-rules";

it.each([
  ["Never delete files", { kind: "deleteFiles", paths: ["/**"] }],
  ["Ask me before you delete anything outside drafts", { kind: "deleteFiles", paths: ["/**", "!drafts/"] }],
  ["Não apague nada fora de rascunhos", { kind: "deleteFiles", paths: ["/**", "!rascunhos/"] }],
  ["Spør meg før du sletter noe i arkiv/", { kind: "deleteFiles", paths: ["arkiv/"] }],
  ["Never read ~/taxes/", { kind: "readFiles", read_paths: ["~/taxes/"] }],
  ["Nunca altere contracts/2026.pdf", { kind: "editFiles", paths: ["contracts/2026.pdf"] }],
  ["Ikke endre oppsett.json", { kind: "editFiles", paths: ["oppsett.json"] }],
  ["Never push without asking me", { kind: "runCommand", commands: ["git push"] }],
  ["Não acesse example.com", { kind: "openWebsite", hosts: ["example.com"] }],
  ["Hold deg unna nettet", { kind: "openWebsite", hosts: ["*"] }],
  ["Send no e-mail", { kind: "sendMessage", mcp_tools: ["*/send*", "*/reply*"] }],
  ["Never send mail to customers", { kind: null, standard: expect.stringContaining("customers") }],
  ["Be polite", { kind: null, standard: expect.stringContaining("Be polite") }],
])("turns %j into patterns", (rule, patterns) => {
  expect(JSON.parse(limitPatterns(rule))).toMatchObject(patterns);
});
