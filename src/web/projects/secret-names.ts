import { ProjectSecretNameSchema } from "@mivo/shared/connectors/credentials";

/** Why a new secret cannot have this name; null also for an empty one, which nobody has typed yet. */
export function secretNameError(name: string, taken: readonly string[]): "invalid" | "taken" | null {
  if (name === "") return null;
  if (!ProjectSecretNameSchema.safeParse(name).success) return "invalid";
  const isSame = (other: string) => other.toUpperCase() === name.toUpperCase();
  return taken.some(isSame) ? "taken" : null;
}
