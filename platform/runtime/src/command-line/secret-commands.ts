import { SecretIntakeSchema } from "@mivo/shared/connectors/credentials";
import { parseJson } from "@mivo/shared/values/json";
import { z } from "zod";
import { writeSecret } from "../secrets/secret-files";

// Values come on standard input alone: other programs can read a command's arguments.

/** Stores the value that was announced to the daemon under a name. */
export function setSecret(directory: string, reference: string | undefined, input: string): void {
  const value = input.replace(/\r?\n$/, "");
  if (value === "") throw new Error("There is no value on standard input");
  writeSecret(directory, SecretIntakeSchema.parse(reference), value);
}

const PasswordRequestSchema = z.strictObject({
  action: z.literal("set"),
  reference: SecretIntakeSchema,
  value: z.string().min(1),
});

/** The same for a password, whose spaces and line breaks count. */
export function setPassword(directory: string, input: string): void {
  const { data } = PasswordRequestSchema.safeParse(parseJson(input));
  // The fault itself would quote the input.
  if (!data) throw new Error("The request is not understood");
  writeSecret(directory, data.reference, data.value);
}
