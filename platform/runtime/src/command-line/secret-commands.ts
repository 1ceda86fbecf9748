import { createKeychain, KeychainRefusal } from "@mivo/node/keychain";
import { SecretIntakeSchema } from "@mivo/shared/connectors/credentials";
import { parseJson } from "@mivo/shared/values/json";
import { z } from "zod";
import { FROM_OUTSIDE, openSecrets } from "../secrets/secret-files";
import { createSecretValues } from "../secrets/secret-values";
import type { Terminal } from "./command-line";

// Values come on standard input alone: other programs can read a command's arguments.

/** Stores the value that was announced to the daemon under a name. */
export async function setSecret(
  directory: string,
  reference: string | undefined,
  { environment, readInput }: Terminal,
): Promise<void> {
  const value = readInput().replace(/\r?\n$/, "");
  if (value === "") throw new Error("There is no value on standard input");
  await valuesIn(directory, environment).write(SecretIntakeSchema.parse(reference), value);
}

const PasswordRequestSchema = z.strictObject({
  action: z.literal("set"),
  reference: SecretIntakeSchema,
  value: z.string().min(1),
});

/** The same for a password, whose spaces and line breaks count. It says where the keychain does not take it. */
export async function setPassword(
  directory: string,
  { environment, readInput }: Terminal,
): Promise<"ok" | "keychain"> {
  const { data } = PasswordRequestSchema.safeParse(parseJson(readInput()));
  // The fault itself would quote the input.
  if (!data) throw new Error("The request is not understood");
  try {
    await valuesIn(directory, environment).write(data.reference, data.value);
    return "ok";
  } catch (error) {
    if (error instanceof KeychainRefusal) return "keychain";
    throw error;
  }
}

function valuesIn(directory: string, environment: Terminal["environment"]) {
  const keychain = createKeychain(environment);
  void openSecrets(directory, keychain, FROM_OUTSIDE);
  return createSecretValues(directory, keychain);
}
