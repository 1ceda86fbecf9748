/*
 * Keeps, for each project, which names stand for which secret values; the values themselves lie in
 * `SecretValues` under random references. A new value takes three steps: `prepare` announces it
 * and returns an intake, the value is stored under that intake from elsewhere, and `commit` enters
 * the intake in the project's record as the name's reference. Readers go from name to reference to
 * value. When a project is deleted, a notice clears its record and its values.
 */
import { randomBytes } from "node:crypto";
import type { ProjectSecretsProtocol, ProjectSecretsReply } from "@mivo/shared/connectors/credentials";
import { z } from "zod";
import type { RuntimeContext } from "../context";
import { requireReadable } from "../records/records";
import { refuse } from "../refusal";
import type { SecretValues } from "./secret-values";

const COLLECTION = "_project_secrets";
/** A value that was announced and has not come by then never will. */
const INTAKE_LIFE_MS = 10 * 60_000;

/** From names to the references of their values. */
const NamesSchema = z.record(z.string(), z.string());
/**
 * The defaults let an empty object stand for a project without secrets, which is how `read`
 * answers when there is no record.
 */
const SecretsSchema = z.object({
  /** Coworkers get these as environment variables. */
  variables: NamesSchema.default({}),
  /** These are typed for coworkers, who never see them. */
  passwords: NamesSchema.default({}),
});
type Secrets = z.infer<typeof SecretsSchema>;

const IntakeSchema = z.object({
  project_id: z.string(),
  name: z.string(),
  kind: z.enum(["variables", "passwords"]),
  at: z.number(),
});

type IntakeReply =
  { readonly ok: true; readonly intake: string } | Extract<ProjectSecretsReply, { ok: false }>;

export interface ProjectSecrets {
  /** Refuses with `forbidden` for a project that does not exist. */
  configure(request: ProjectSecretsProtocol): ProjectSecretsReply | IntakeReply;
  /** The variables with which the coworkers of a project start. */
  variables(projectId: string): Promise<Readonly<Record<string, string>>>;
  /** A password that is typed for the coworkers, or null. */
  password(projectId: string, name: string): Promise<string | null>;
}

export function createProjectSecrets(
  {
    database,
    records,
    notices,
    now,
    log,
  }: Pick<RuntimeContext, "database" | "records" | "notices" | "now" | "log">,
  values: SecretValues,
): ProjectSecrets {
  const insertIntake = database.prepare(
    "INSERT INTO project_secret_operations (id, operation_json) VALUES (?, ?)",
  );
  // Reads and deletes in one statement, so an intake can be committed only once.
  const takeIntake = database
    .prepare<[string], string>("DELETE FROM project_secret_operations WHERE id = ? RETURNING operation_json")
    .pluck();
  const takeOldIntakes = database
    .prepare<[number], string>(
      "DELETE FROM project_secret_operations WHERE operation_json ->> '$.at' < ? RETURNING id",
    )
    .pluck();

  const stored = (projectId: string) => records.own(COLLECTION, projectId, SecretsSchema);

  /** Refuses what cannot be read: written anew, it would be lost. */
  function read(projectId: string): Secrets {
    const record = stored(projectId);
    return record ? requireReadable(record).value : SecretsSchema.parse({});
  }

  // Gives out names alone; the references stay inside.
  const listed = ({ variables, passwords }: Secrets): ProjectSecretsReply => ({
    ok: true,
    names: Object.keys(variables),
    signInNames: Object.keys(passwords),
  });

  /** Gives a name another value, or none, and forgets the one it had. */
  function change(
    projectId: string,
    kind: keyof Secrets,
    name: string,
    reference?: string,
  ): ProjectSecretsReply {
    const secrets = read(projectId);
    const { [name]: old, ...others } = secrets[kind];
    const next = { ...secrets, [kind]: reference === undefined ? others : { ...others, [name]: reference } };
    // The record is written before the old value is removed: should writing fail, the name still
    // points to a value that exists.
    records.put(COLLECTION, projectId, next);
    if (old !== undefined) values.remove(old);
    return listed(next);
  }

  notices.subscribe((notice) => {
    if (notice.type !== "record" || notice.collection !== "projects" || notice.version !== 0) return;
    // The references must be read before the record is removed, as nothing else here links them to
    // the project.
    const { variables = {}, passwords = {} } = stored(notice.id)?.value ?? {};
    if (!records.remove(COLLECTION, notice.id)) return;
    for (const reference of [...Object.values(variables), ...Object.values(passwords)])
      values.remove(reference);
  });

  return {
    configure(request) {
      const { project_id } = request;
      // Stands before all actions, so none of them can write a record for a project that is gone.
      if (!records.get("projects", project_id)) refuse("forbidden", "There is no such project");
      switch (request.action) {
        case "list":
          return listed(read(project_id));
        case "prepare": {
          // Clears announcements older than ten minutes together with any value that came for
          // them: at 1,000,000 ms, those made before 400,000.
          for (const old of takeOldIntakes.all(now() - INTAKE_LIFE_MS)) values.remove(old);
          const { name, operation, use } = request;
          const kind = use === "sign_in" ? "passwords" : "variables";
          const secrets = read(project_id);
          // A new name must be free in both kinds, so a variable `SHOP` cannot be added beside a
          // password `SHOP`. Replacing asks for the name in its own kind.
          const isFree = !(name in secrets.variables) && !(name in secrets.passwords);
          if (operation === "add" ? !isFree : !(name in secrets[kind]))
            return { ok: false, error: "invalid" };
          // The intake is at once the id of the announcement and the reference of the value: 26
          // random bytes make 52 hex digits behind the prefix.
          const intake = `${use === "sign_in" ? "pw" : "intake"}_${randomBytes(26).toString("hex")}`;
          insertIntake.run(intake, JSON.stringify({ project_id, name, kind, at: now() }));
          return { ok: true, intake };
        }
        case "commit": {
          const { intake } = request;
          // An unknown or used intake becomes `null`, which the schema does not accept;
          // `announced` is then undefined and the commit fails below.
          const announced = IntakeSchema.safeParse(JSON.parse(takeIntake.get(intake) ?? "null")).data;
          if (announced?.project_id !== project_id || !values.has(intake))
            return { ok: false, error: "failed" };
          // The name is not tested again here. If two additions of one name were prepared, the
          // later commit replaces the value of the earlier one and removes it.
          return change(project_id, announced.kind, announced.name, intake);
        }
        case "remove":
          return change(project_id, request.use === "sign_in" ? "passwords" : "variables", request.name);
      }
    },
    async password(projectId, name) {
      const { passwords = {} } = stored(projectId)?.value ?? {};
      // Only the record's own keys count: `toString` is no password merely because objects inherit
      // it.
      const reference = Object.hasOwn(passwords, name) ? passwords[name] : undefined;
      return reference === undefined ? null : values.read(reference);
    },
    async variables(projectId) {
      const found: Record<string, string> = {};
      for (const [name, reference] of Object.entries(stored(projectId)?.value?.variables ?? {})) {
        const value = await values.read(reference);
        // A value that cannot be had is left out and logged, and the coworkers still get the other
        // variables. The log names the project, not the variable.
        if (value !== null) found[name] = value;
        else log("warn", "The keychain does not give out a project's secret", { project_id: projectId });
      }
      return found;
    },
  };
}
