/*
 * Offers the coworkers that come with a project's folder, in a dialog for newly added projects and
 * in a banner on the project's page. The dialog follows the queue in reuse-offers and moves on
 * when a project is dropped from it. The banner stays away while the dialog's project is the same
 * one. Both add coworkers through useReuseCoworkers, but each has its own attempt and its own way
 * of reporting a failure.
 */
import type { SharedCoworker } from "@mivo/shared/runtime/protocol/tools/shared-coworkers";
import { useEffect, useState } from "react";
import { type I18n, useI18n } from "../i18n/use-i18n";
import { saveRecord } from "../stores/record-write";
import type { RecordRow } from "../stores/records";
import { Banner } from "../ui/banner";
import { Button } from "../ui/button";
import { AlertLine, HeadedDialog } from "../ui/dialog";
import { toggleErrorToast } from "../ui/toasts";
import {
  dropReuseOffer,
  listSharedCoworkers,
  useOfferedProject,
  useReuseCoworkers,
  useSharedCoworkers,
} from "./reuse-offers";

/**
 * The waits after a failed read: the first retry comes after one second, the second three seconds
 * after that one has failed. That makes three reads at most.
 */
const REUSE_RETRY_DELAYS_MS = [1000, 3000];

interface ProjectProps {
  readonly project: RecordRow<"projects">;
}

const idsOf = (coworkers: readonly SharedCoworker[]) => coworkers.map(({ id }) => id);

export const listCoworkerNames = (coworkers: readonly SharedCoworker[], { formatList }: I18n): string =>
  formatList(coworkers.map(({ name }) => name));

/** Offers the coworkers that came with the folders of new projects, one project after the other. */
export function ReuseOfferHost() {
  // The key gives each project a fresh dialog, so neither coworkers nor a failure carry over from
  // the one before.
  const project = useOfferedProject();
  return project && <ReuseCoworkersDialog key={project.id} project={project} />;
}

/** Null as long as nobody knows of any; then the project is either still looked at or off the queue. */
function useCoworkersToOffer(projectId: string): readonly SharedCoworker[] | null {
  const [coworkers, setCoworkers] = useState<readonly SharedCoworker[] | null>(null);
  useEffect(() => {
    let isOver = false;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const read = async (delays: readonly number[]) => {
      const answer = await listSharedCoworkers(projectId);
      // An answer that comes after unmounting must neither set state nor drop the offer.
      if (isOver) return;
      // Each retry gets the rest of the list: [1000, 3000] leaves [3000], then [], where delay is
      // undefined and the project is dropped. A good answer without coworkers drops it at once,
      // since there is nothing to offer.
      const [delay, ...later] = delays;
      if (answer.ok && answer.coworkers.length > 0) setCoworkers(answer.coworkers);
      else if (answer.ok || delay === undefined) dropReuseOffer(projectId);
      else timer = setTimeout(() => void read(later), delay);
    };
    void read(REUSE_RETRY_DELAYS_MS);
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [projectId]);
  return coworkers;
}

export function ReuseCoworkersDialog({ project: { id } }: ProjectProps) {
  const i18n = useI18n();
  const { text } = i18n;
  const coworkers = useCoworkersToOffer(id);
  const reuse = useReuseCoworkers(id);
  // Draws nothing while the folder is read, so no dialog flashes up for a project without
  // coworkers.
  if (!coworkers) return null;
  const values = { count: coworkers.length, names: listCoworkerNames(coworkers, i18n) };
  // Serves both closing and "later". Cancelling comes first, so an answer still on its way is
  // ignored; the request itself is not called back. The project's record is not changed, so the
  // banner can still make the offer.
  const leave = () => {
    reuse.cancel();
    dropReuseOffer(id);
  };
  return (
    <HeadedDialog
      title={text("project.reuse.title", values)}
      onClose={leave}
      actions={
        <>
          <Button variant="secondary" track="project.reuse.later" onClick={leave}>
            {text("project.reuse.later")}
          </Button>
          <Button
            variant="primary"
            track="project.reuse.accept"
            busy={reuse.pending}
            keepFocusWhileBusy
            onClick={() => reuse.start(idsOf(coworkers), (ok) => ok && dropReuseOffer(id))}
          >
            {text("project.reuse.accept", values)}
          </Button>
        </>
      }
    >
      {reuse.failed ? (
        <AlertLine>{text("project.reuse.failed", values)}</AlertLine>
      ) : (
        <p className="text-pretty text-secondary">{text("project.reuse.body", values)}</p>
      )}
    </HeadedDialog>
  );
}

/** The same offer on the project's page, until the person has decided. */
export function ReuseCoworkersBanner({ project: { id, value } }: ProjectProps) {
  const i18n = useI18n();
  const { text } = i18n;
  const coworkers = useSharedCoworkers(id);
  const reuse = useReuseCoworkers(id);
  // True while this project is the one the dialog host has in hand, even before its dialog is
  // visible.
  const isAsked = useOfferedProject()?.id === id;
  if (coworkers.length === 0 || value.reuse_offer_dismissed || isAsked) return null;
  const values = { count: coworkers.length, names: listCoworkerNames(coworkers, i18n) };
  // Passes itself on as the retry of the error toast. The toast's key contains the project's id,
  // which keeps the failures of different projects apart.
  const start = () =>
    reuse.start(idsOf(coworkers), (ok) =>
      toggleErrorToast(
        ok,
        { key: "project.reuse.failedTitle" },
        { key: `reuse:${id}`, detail: { key: "project.reuse.failed", values }, retry: start },
      ),
    );
  return (
    <Banner
      tone="neutral"
      icon="users"
      title={text("project.reuse.title", values)}
      detail={text("project.reuse.body", values)}
      action={{
        label: text("project.reuse.accept", values),
        track: "project.reuse.accept",
        variant: "primary",
        busy: reuse.pending,
        onClick: start,
      }}
      extra={{
        label: text("project.reuse.dismiss"),
        track: "project.reuse.dismiss",
        onClick() {
          // Stops a pending attempt from reporting back, so no error toast follows once the person
          // has said no.
          reuse.cancel();
          // The spread keeps the record's other fields. The saved flag is what hides the banner
          // from then on.
          void saveRecord("projects", id, { ...value, reuse_offer_dismissed: true }, value);
        },
      }}
    />
  );
}
