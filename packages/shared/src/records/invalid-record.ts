import { z } from "zod";
import { reportHandledError } from "../report/handled";
import type { Table } from "./tables";
import { isValidRecordId, RECORD_SCHEMAS } from "./validate";

/** Where the value breaks the schema of its collection: each alternative of a union, each undeclared key. */
function valueIssuePaths(collection: Table, value: unknown): readonly PropertyKey[][] {
  return collectIssuePaths(RECORD_SCHEMAS[collection].safeParse(value).error?.issues ?? []);
}

function collectIssuePaths(issues: readonly z.core.$ZodIssue[]): PropertyKey[][] {
  return issues.flatMap((issue) => {
    const inner =
      issue.code === "invalid_union" && issue.errors.length > 0
        ? collectIssuePaths(issue.errors.flat())
        : issue.code === "unrecognized_keys"
          ? issue.keys.map((key) => [key])
          : [[]];
    return inner.map((path) => [...issue.path, ...path]);
  });
}

/** The fields at fault, for whoever wanted to save the value. */
export function invalidRecordPaths(collection: Table, id: string, value: unknown): readonly string[] {
  const paths = valueIssuePaths(collection, value).map((path) => path.map(String).join(".") || "(record)");
  return [...new Set([...(isValidRecordId(collection, id) ? [] : ["id"]), ...paths])];
}

/** Reports which declared fields of a record are at fault, and nothing of its content. */
export function reportInvalidRecord(collection: Table, id: string, value: unknown): void {
  const paths = valueIssuePaths(collection, value).map((path) => ["value", ...path]);
  if (!isValidRecordId(collection, id)) paths.unshift(["id"]);
  else if (paths.length === 0) paths.push(["value"]);
  const error = new z.ZodRealError(
    paths.map((path) => ({
      code: "custom",
      path: [collection, ...path],
      message: "Invalid app record",
      input: undefined,
    })),
  );
  const schema = z.object({ [collection]: z.object({ id: z.any(), value: RECORD_SCHEMAS[collection] }) });
  reportHandledError(error, { site: "data.record-value", failure: { kind: "schema", schema } });
}
