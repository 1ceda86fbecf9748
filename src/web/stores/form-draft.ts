import { formDraftKey } from "@mivo/shared/records/draft";
import { structurallyEqual } from "@mivo/shared/values/equality";
import { parseJson } from "@mivo/shared/values/json";
import { useMemo } from "react";
import type { z } from "zod";
import { GAP } from "./draft";
import { clearDraft, currentDraft, setDraftText, useDraftText } from "./drafts";
import { recordsOwner } from "./record-session";

// What the person has begun to fill in stands with the drafts, and outlives the form and the page. It is there until the form
// was sent or given up, or what it is about is gone. No form that takes a key or a password may be kept here.

/** A form before anybody has filled it in. */
export interface Form<Value> {
  readonly name: string;
  readonly schema: z.ZodType<Value>;
  readonly start: Value;
}

export interface FormDraft<Value> {
  readonly get: () => Value;
  /** Nothing is left of a form that is as it was at the start. */
  readonly set: (next: Value | ((now: Value) => Value)) => void;
}

const draftIdOf = ({ name }: Form<unknown>, about: string): string => {
  const { organization_id = "", user_id = "" } = recordsOwner() ?? {};
  return formDraftKey(name, `${organization_id} ${user_id}`, about);
};

/** The form that is about this record, for what isn't a view. */
export function formDraft<Value>(form: Form<Value>, about: string): FormDraft<Value> {
  const get = () => valueIn(currentDraft(draftIdOf(form, about)).text, form);
  return {
    get,
    set(next) {
      const value = next instanceof Function ? next(get()) : next;
      const id = draftIdOf(form, about);
      if (structurallyEqual(value, form.start)) clearDraft(id);
      else setDraftText(id, JSON.stringify(value));
    },
  };
}

/** In place of `useState` for what the person fills in, and would not want to write again. */
export function useFormDraft<Value>(
  form: Form<Value>,
  about: string,
): readonly [value: Value, set: FormDraft<Value>["set"]] {
  const text = useDraftText(draftIdOf(form, about));
  const value = useMemo(() => valueIn(text, form), [text, form]);
  return [value, formDraft(form, about).set];
}

/** What was written before it was known what is stored stands behind that, and does not count. */
function valueIn<Value>(text: string, { schema, start }: Form<Value>): Value {
  for (const part of text.split(GAP)) {
    const read = schema.safeParse(parseJson(part));
    if (read.success) return read.data;
  }
  return start;
}
