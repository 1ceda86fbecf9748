/*
 * Walks a person through publishing an item: pick the files and describe them, look at what was
 * prepared, agree, and see the result. A publish flow made once per dialog holds the state and
 * talks to the host through `askExport`. The state of its last reply selects the title, the body
 * and the buttons, each in its own switch, so a new reply state has to be handled in all of them.
 * The edits are tied to a form draft, which can outlive the dialog.
 */
import { marketplaceRequests } from "@mivo/shared/bridge/requests/marketplace";
import type { ExportFile, ExportItem, ExportReply, ExportRequest } from "@mivo/shared/marketplace/export";
import { type Metadata, MetadataSchema } from "@mivo/shared/marketplace/items";
import { scheduleTimeout } from "@mivo/shared/values/schedule";
import { useEffect, useId, useLayoutEffect, useRef, useState } from "react";
import { askBridge, bridgeOf } from "../device/bridge";
import { useStore } from "../hooks/use-store";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { marketplaceHash } from "../router/hashes";
import { navigate } from "../router/router";
import { formDraft } from "../stores/form-draft";
import { Button } from "../ui/button";
import { Checkbox } from "../ui/choice";
import { AlertLine, DIALOG_TITLE_CLASSES, DialogFrame } from "../ui/dialog";
import { Disclosure } from "../ui/disclosure";
import { Field } from "../ui/field";
import { focusableElements, focusElement } from "../ui/focus";
import { Icon } from "../ui/icon";
import { useListFocus } from "../ui/list-focus";
import { LIST_CARD_CLASSES } from "../ui/page-classes";
import { SourceText, useFileBytes } from "./file-text";
import {
  canPrepare,
  createPublishFlow,
  isPublishLocked,
  MAX_NOTICES,
  PUBLISH_FIELDS,
  PUBLISH_FORM,
  type PublishFlow,
  type PublishState,
  prepareRequest,
} from "./publish-flow";

interface PublishDialogProps {
  readonly item: ExportItem;
  readonly onClose: () => void;
}

/**
 * Being async, it turns a missing bridge into a rejected promise, so the flow meets that failure
 * the same way as a failed request.
 */
async function askExport(request: ExportRequest): Promise<unknown> {
  const bridge = bridgeOf();
  if (!bridge?.marketplaceExport) throw new Error("Marketplace host unavailable");
  return askBridge(bridge, marketplaceRequests.marketplaceExport, request);
}

/**
 * `selection` has no entry and falls back to the preview title, as does having no reply yet.
 */
const TITLES: { readonly [State in ExportReply["state"]]?: MessageKey } = {
  ready: "marketplace.confirm",
  published: "marketplace.published",
  changed: "marketplace.changed",
  pending: "marketplace.publishFailed",
  failed: "marketplace.publishRefused",
};

const titleOf = ({ busy, action, reply }: PublishState): MessageKey => {
  // Busy goes before the reply, since the last reply may still be in the state while the next
  // request runs. Any action but `submit` reads as preparing.
  if (busy) return action === "submit" ? "marketplace.submitting" : "marketplace.preparing";
  return (reply && TITLES[reply.state]) ?? "marketplace.preview";
};

/** Shows the person exactly what would become public, and publishes it after their yes. */
export function PublishDialog({ item, onClose }: PublishDialogProps) {
  const { text } = useI18n();
  // The same draft serves the flow and the Cancel button, which empties it.
  const draft = formDraft(PUBLISH_FORM, item.id);
  // The initializer runs for the first render only, so a later change of `item` does not reach the
  // flow.
  const [flow] = useState(() =>
    createPublishFlow({ item, ask: askExport, schedule: scheduleTimeout, draft }),
  );
  const state = useStore(flow.store);
  const { busy, action, reply } = state;
  const titleId = useId();
  const cancel = useRef<HTMLButtonElement>(null);
  const busyLine = useRef<HTMLParagraphElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const actions = useRef<HTMLDivElement>(null);
  // While this holds, neither Cancel nor the frame's own way out closes the dialog.
  const isLocked = isPublishLocked(state);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the dialog is about one item for as long as it is open.
  useEffect(() => {
    // Opening the dialog asks for the first preview, and the cleanup closes the flow when the
    // dialog goes away.
    void flow.send({ action: "preview", item });
    return flow.close;
  }, [flow]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each reply brings other controls.
  useLayoutEffect(() => {
    // Each change of step can remove or disable the control that had focus, so focus is placed by
    // hand before the browser paints. While busy it goes to the progress line, which can take it
    // thanks to its `tabIndex` of -1. Afterwards it goes to the first control in the content, or,
    // if there is none, to the last button. With a `pending` reply the content is plain text, so
    // the button for checking the publication gets it.
    if (busy) focusElement(busyLine.current);
    else focusElement(focusableElements(content.current)[0] ?? focusableElements(actions.current).at(-1));
  }, [busy, reply]);

  const isPublished = reply?.state === "published";

  return (
    <DialogFrame
      labelledBy={titleId}
      initialFocus={cancel}
      gap="16"
      width="lg"
      onCancel={() => {
        // Leaving this way does not empty the draft, unlike the Cancel button.
        if (!isLocked) onClose();
      }}
    >
      <h2 id={titleId} className={DIALOG_TITLE_CLASSES}>
        {text(titleOf(state))}
      </h2>
      {busy && (
        <p
          ref={busyLine}
          role="status"
          tabIndex={-1}
          className="flex gap-space-8 text-secondary text-small outline-none"
        >
          <span className="flex h-lh items-center">
            <Icon name="loader" size={14} className="animate-spin" />
          </span>
          {text(action === "submit" ? "marketplace.submittingBody" : "marketplace.preparingBody")}
        </p>
      )}
      <div ref={content} aria-busy={busy} className="flex flex-col gap-space-16">
        <PublishContent flow={flow} state={state} />
      </div>
      <div ref={actions} className="flex flex-wrap justify-end gap-space-8">
        <Button
          variant="secondary"
          track="marketplace.cancel"
          ref={cancel}
          disabled={isLocked}
          onClick={() => {
            // This button is also the Close button after publishing, so the draft is emptied then
            // as well.
            draft.set(null);
            onClose();
          }}
        >
          {text(isPublished ? "common.close" : "marketplace.cancel")}
        </Button>
        <PublishActions item={item} flow={flow} state={state} onClose={onClose} />
      </div>
    </DialogFrame>
  );
}

interface PublishContentProps {
  readonly flow: PublishFlow;
  readonly state: PublishState;
}

/**
 * The codes are looked up as plain strings, so one that is not listed gives undefined and the
 * general message is shown instead.
 */
const REFUSALS: Readonly<Record<string, MessageKey | undefined>> = {
  excluded_content: "marketplace.excluded",
  package_content: "marketplace.packageRequired",
};

/**
 * Draws the body for the last reply. Before the first reply there is nothing to draw, and the
 * progress line stands alone.
 */
function PublishContent({ flow, state }: PublishContentProps) {
  const { text } = useI18n();
  const { reply } = state;
  switch (reply?.state) {
    case "selection":
      // An earlier publication in the reply makes this a new version, which adds a line of
      // explanation to the form.
      return <PublishSelection flow={flow} state={state} isUpdate={reply.published !== null} />;
    case "ready": {
      // These come from the reply, not from the editable fields in the state, so the person agrees
      // to what the host prepared. The files come from the reply too, and without `onToggle` they
      // can only be read.
      const { title, author, licence, version_label } = reply.metadata;
      return (
        <>
          <p className="text-pretty text-secondary">{text("marketplace.confirmBody")}</p>
          <p className="wrap-anywhere font-semibold">{[title, author, licence, version_label].join(" · ")}</p>
          <PublishFileSelection files={reply.files} />
          <p className="text-pretty text-secondary text-small">{text("marketplace.selectedOnly")}</p>
          <p className="text-pretty text-small">{text("marketplace.publishConsent")}</p>
        </>
      );
    }
    case "changed":
      return <AlertLine>{text("marketplace.changedBody")}</AlertLine>;
    case "pending":
      return <p className="text-pretty text-secondary">{text("marketplace.publishFailedBody")}</p>;
    case "failed":
      // The file is named first when the reply gives one, followed by the reason.
      return (
        <AlertLine>
          {reply.file !== undefined && `${text("marketplace.excludedFile", { file: reply.file })} `}
          {text(REFUSALS[reply.error] ?? "marketplace.publicationError")}
        </AlertLine>
      );
    case "published":
      return <p className="text-pretty text-secondary">{text("marketplace.publishedBody")}</p>;
    default:
      return null;
  }
}

/** What the person can do next; the last one is what they most likely want. */
function PublishActions({ item, flow, state, onClose }: PublishContentProps & PublishDialogProps) {
  const { text } = useI18n();
  const { reply, busy } = state;
  // A null request leaves the button disabled, and the handler tests for it again before sending.
  // The label key doubles as the tracking name.
  const button = (label: MessageKey, request: ExportRequest | null, variant: "primary" | "secondary") => (
    <Button
      variant={variant}
      track={label}
      disabled={busy || !request}
      onClick={() => request && void flow.send(request)}
    >
      {text(label)}
    </Button>
  );
  const preview = { action: "preview", item } as const;
  switch (reply?.state) {
    case "selection":
      // The request is built only once `canPrepare` accepts the state; until then the button is
      // there but disabled.
      return button(
        "marketplace.continue",
        canPrepare(state) ? prepareRequest(item, state) : null,
        "primary",
      );
    case "ready": {
      const { preview_id } = reply;
      // The `preview_id` ties the consent to the preview on screen. It is taken from the reply, so
      // this request can only be built in the `ready` state.
      const submit = { action: "submit", item, preview_id, consent: true } as const;
      return button("marketplace.publishNow", submit, "primary");
    }
    case "changed":
    case "failed":
      // The old preview is of no more use in either case, so the only way on is to ask for a new
      // one.
      return button("marketplace.refreshPreview", preview, "primary");
    case "pending":
      // The outcome is not known yet, so this asks with `recover` and does not submit a second
      // time.
      return button("marketplace.checkPublication", { action: "recover", item }, "primary");
    case "published":
      // The primary button comes last because focus falls on the last action when the content has
      // no controls.
      return (
        <>
          {button("marketplace.newVersion", preview, "secondary")}
          <Button
            variant="primary"
            track="marketplace.viewListing"
            onClick={() => {
              // The dialog closes before the route changes, so it does not stay open over the
              // listing.
              onClose();
              navigate(marketplaceHash(reply.listing_id, reply.version));
            }}
          >
            {text("marketplace.viewListing")}
          </Button>
        </>
      );
    default:
      return null;
  }
}

/**
 * Typed as plain strings so that `includes` accepts any field name. The fields named here get a
 * textarea of two rows, the others a single line.
 */
const LONG_FIELDS: readonly string[] = ["description", "inputs", "outputs", "requirements"];

interface PublishSelectionProps extends PublishContentProps {
  readonly isUpdate: boolean;
}

/**
 * The form for what will be published. It keeps nothing itself: each edit and each ticked file
 * goes to the flow, and the new values come back through `state`.
 */
function PublishSelection({ flow, state, isUpdate }: PublishSelectionProps) {
  const { text } = useI18n();
  const { metadata, files, chosen, busy } = state;
  // Without metadata there are no values to fill the fields with.
  if (!metadata) return null;
  // The fieldset disables the fields, notices and checkboxes together while a request runs. The
  // licence is shown as text and cannot be changed here. An empty field gets no error of its own,
  // since `isTooLong` ignores blank text.
  return (
    <>
      <p className="text-pretty text-secondary">{text("marketplace.previewBody")}</p>
      {isUpdate && <p className="text-pretty text-secondary">{text("marketplace.existingVersionBody")}</p>}
      <fieldset disabled={busy} className="flex min-w-0 flex-col gap-space-16">
        {PUBLISH_FIELDS.map(({ field, label }) => (
          <Field
            key={field}
            {...(LONG_FIELDS.includes(field) ? { kind: "textarea", rows: 2 } : { kind: "input" })}
            label={text(label)}
            value={metadata[field]}
            error={isTooLong(field, metadata[field]) ? text("common.tooLong") : null}
            onChange={(value) => flow.edit({ [field]: value })}
          />
        ))}
        <p className="text-secondary text-small">
          {text("marketplace.licenceLine", { licence: metadata.licence })}
        </p>
        <PublishNotices notices={metadata.notices} onChange={(notices) => flow.edit({ notices })} />
        <p className="text-pretty text-secondary text-small">{text("marketplace.excluded")}</p>
        <PublishFileSelection files={files} chosen={chosen} onToggle={flow.toggle} />
      </fieldset>
    </>
  );
}

/** The length is all that can be wrong with a text. */
const isTooLong = (field: (typeof PUBLISH_FIELDS)[number]["field"], value: string): boolean =>
  value.trim() !== "" && !MetadataSchema.shape[field].safeParse(value).success;

type Notices = Metadata["notices"];

interface PublishNoticesProps {
  readonly notices: Notices;
  readonly onChange: (notices: Notices) => void;
}

/**
 * One input per entry, in this order. Each label takes the notice's number, counted from one, so
 * the notice at index 0 is called 1.
 */
const NOTICE_FIELDS = [
  { field: "path", label: "marketplace.noticePathNumbered" },
  { field: "author", label: "marketplace.noticeAuthorNumbered" },
  { field: "licence", label: "marketplace.noticeLicenceNumbered" },
] as const;

/** Credits to those whose work the item holds. */
function PublishNotices({ notices, onChange }: PublishNoticesProps) {
  const { text } = useI18n();
  // `with` and `toSpliced` return new arrays, so the notices passed in are never changed in place.
  // Removing index 1 from [a, b, c] hands [a, c] to `onChange`, and c is then drawn under key 1.
  // That works because the inputs take their values from the props. Adding stops at `MAX_NOTICES`.
  return (
    <div ref={useListFocus()} className="contents">
      <ul className="flex flex-col gap-space-16 empty:hidden">
        {notices.map((notice, index) => (
          <li
            // biome-ignore lint/suspicious/noArrayIndexKey: a notice that is being written has nothing but its place.
            key={index}
            className="flex flex-col gap-space-12 rounded-lg border border-subtle p-space-14"
          >
            {NOTICE_FIELDS.map(({ field, label }) => (
              <Field
                key={field}
                kind="input"
                label={text(label, { number: index + 1 })}
                value={notice[field]}
                onChange={(value) => onChange(notices.with(index, { ...notice, [field]: value }))}
              />
            ))}
            <div className="flex">
              <Button
                variant="ghost"
                size="sm"
                track="marketplace.removeNotice"
                onClick={() => onChange(notices.toSpliced(index, 1))}
              >
                {text("marketplace.removeNotice")}
              </Button>
            </div>
          </li>
        ))}
      </ul>
      <div className="flex">
        <Button
          variant="secondary"
          size="sm"
          track="marketplace.addNotice"
          disabled={notices.length >= MAX_NOTICES}
          onClick={() => onChange([...notices, { path: "", author: "", licence: "" }])}
        >
          {text("marketplace.addNotice")}
        </Button>
      </div>
    </div>
  );
}

interface PublishFileSelectionProps {
  readonly files: readonly ExportFile[];
  readonly chosen?: readonly string[];
  /** Without it nothing is left to choose. */
  readonly onToggle?: (path: string) => void;
}

/**
 * Lists files with their size and a preview that can be unfolded. With `onToggle` each path is a
 * checkbox, ticked when it is in `chosen`; without it the path is plain bold text and `chosen` has
 * no effect. Paths serve as keys, so they have to be unique within the list. A null `text` means
 * there is nothing to show as source, and a note takes its place.
 */
export function PublishFileSelection({ files, chosen = [], onToggle }: PublishFileSelectionProps) {
  const { text } = useI18n();
  const bytes = useFileBytes();
  return (
    <section className="flex min-w-0 flex-col gap-space-10">
      <h3 className="font-strong text-subheading">{text("marketplace.fileSelection")}</h3>
      <ul className={LIST_CARD_CLASSES}>
        {files.map((file) => (
          <li key={file.path} className="flex flex-col gap-space-4 px-space-14 py-space-10">
            <div className="flex items-start justify-between gap-space-12">
              {onToggle ? (
                <Checkbox checked={chosen.includes(file.path)} onChange={() => onToggle(file.path)}>
                  <span className="wrap-anywhere">{file.path}</span>
                </Checkbox>
              ) : (
                <b className="wrap-anywhere min-w-0 font-semibold text-small">{file.path}</b>
              )}
              <span className="shrink-0 text-caption text-secondary">{bytes(file.bytes)}</span>
            </div>
            <Disclosure label={text("marketplace.sourcePreview")} track="marketplace.sourcePreview">
              {file.text === null ? (
                <p className="text-secondary text-small">{text("marketplace.publishBinaryPreview")}</p>
              ) : (
                <SourceText text={file.text} />
              )}
            </Disclosure>
          </li>
        ))}
      </ul>
    </section>
  );
}
