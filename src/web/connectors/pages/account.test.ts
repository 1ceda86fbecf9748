/*
 * Runs connectorAccountState over a table of rows, each with a flag for a failed sign-in and the
 * fields that the result must have.
 */
import { expect, it } from "vitest";
import type { ConnectorRow } from "../rows";
import { connectorAccountState } from "./account";

/**
 * The base is a web connector without keys or sign-in; the spread comes last, so a case names just
 * what differs.
 */
const row = (more: Partial<ConnectorRow>): ConnectorRow => ({
  entry: {
    id: "mail",
    version: 1,
    definition: { name: "Mail", transport: { type: "http", url: "https://mail.example" } },
  },
  keys: {},
  missingAddress: false,
  signIn: null,
  ...more,
});

it.each<[Partial<ConnectorRow>, boolean, object]>([
  [{ keys: { A: true, B: false } }, false, { key: "missing", signIn: null }],
  [{ keys: { A: true } }, false, { key: "saved", signIn: null }],
  [{ missingAddress: true }, false, { key: "missing" }],
  [{ signIn: "signed_out" }, false, { signIn: "needed", signInFailed: false }],
  [{ signIn: "pending" }, false, { signIn: "needed" }],
  [{ signIn: "signed_out" }, true, { signIn: "needed", signInFailed: true }],
  [{ signIn: "expired" }, true, { signIn: "expired", signInFailed: true }],
  // It has worked since.
  [{ signIn: "signed_in" }, true, { signIn: "signedIn", signInFailed: false }],
  // Who has a key needs no sign-in.
  [{ signIn: "signed_out", keys: { A: true } }, false, { key: "saved", signIn: null }],
])("tells what a connector needs: %j, sign-in failed: %s", (more, hasFailed, expected) => {
  // toMatchObject ignores fields that a case leaves out: the one with missingAddress checks the
  // key and says nothing about sign-in.
  expect(connectorAccountState(row(more), hasFailed)).toMatchObject(expected);
});
