/*
 * Lists the coworkers with the number of their threads in the project, marks the one who leads and
 * offers the others a button for taking over. Who leads is not kept here: `projectLead` derives it
 * from the project's record, the coworkers and the first coworker of the first run. `makeLead`
 * writes the choice to the record, and the only local state is whose change is under way.
 */
import { useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import type { ThreadRow } from "../needs-you/thread-rows";
import { saveRecord } from "../stores/record-write";
import { type RecordRow, useCoworkers, useFirstRun } from "../stores/records";
import { Avatar } from "../ui/avatar";
import { StatusBadge } from "../ui/badge";
import { Button } from "../ui/button";
import { useListFocus } from "../ui/list-focus";
import { initialOf, LIST_CARD_CLASSES } from "../ui/page-classes";
import { toggleErrorToast } from "../ui/toasts";
import { projectLead } from "./lead";

interface ProjectTeammatesTabProps {
  readonly project: RecordRow<"projects">;
  readonly threads: readonly ThreadRow[];
}

/** Everybody who can work in the project, and who leads there. */
export function ProjectTeammatesTab({ project, threads }: ProjectTeammatesTabProps) {
  const { text } = useI18n();
  const coworkers = useCoworkers();
  const { first_coworker_id: firstId = null } = useFirstRun();
  // The id of the coworker who is being made lead, or null. An id rather than a flag lets one
  // button show as busy while all of them are disabled, so two changes cannot overlap from here.
  const [changing, setChanging] = useState<string | null>(null);
  // Where there is no lead, the badge is on nobody and each coworker has the button.
  const lead = projectLead(project, coworkers, firstId);

  // Leaves archived threads out. A thread counts for each of its participants, so one with two
  // coworkers adds one to both numbers, and the numbers can add up to more than there are threads.
  const threadsWith = (coworkerId: string) =>
    threads.filter(
      ({ archived, participants }) => !archived && participants.some(({ id }) => id === coworkerId),
    ).length;

  async function makeLead(id: string) {
    setChanging(id);
    const { value } = project;
    // Clears `lead_promoted` together with the change. If it stayed true, the notice above the
    // list would present the lead chosen here as a promoted one.
    const changed = { ...value, lead_coworker_id: id, lead_promoted: false };
    const ok = await saveRecord("projects", project.id, changed, value);
    setChanging(null);
    // Called after a success as well, with `ok` telling the two apart. The key holds the project
    // and not the coworker, so an attempt for somebody else concerns the same toast.
    toggleErrorToast(
      ok,
      { key: "project.lead.failedTitle" },
      {
        key: `lead:${project.id}`,
        detail: { key: "project.lead.failed" },
        retry: () => void makeLead(id),
      },
    );
  }
  return (
    <div ref={useListFocus()} className="flex flex-col gap-space-16">
      <p className="text-pretty text-secondary">{text("project.teammates.intro")}</p>
      {project.value.lead_promoted && lead && (
        <p role="status" className="text-small">
          {text("project.lead.promoted", { lead: lead.value.name })}
        </p>
      )}
      {coworkers.length === 0 ? (
        <p className="text-secondary">{text("project.teammates.empty")}</p>
      ) : (
        <ul
          aria-label={text("project.channel.teammates")}
          aria-busy={changing !== null}
          className={LIST_CARD_CLASSES}
        >
          {coworkers.map(({ id, value: { name } }) => (
            <li key={id} className="flex items-center gap-space-12 p-space-14">
              <Avatar initial={initialOf(name)} />
              <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-space-12 gap-y-space-8">
                <div className="flex min-w-0 flex-auto flex-col gap-space-2">
                  <span className="truncate font-semibold">{name}</span>
                  <span className="text-caption text-secondary">
                    {text("project.teammates.threads", { count: threadsWith(id) })}
                  </span>
                </div>
                {id === lead?.id ? (
                  <StatusBadge label={text("project.teammates.lead")} tone="neutral" dot={false} />
                ) : (
                  <Button
                    variant="secondary"
                    size="sm"
                    track="project.teammates.makeLead"
                    busy={changing === id}
                    disabled={changing !== null}
                    onClick={() => void makeLead(id)}
                  >
                    {text("project.teammates.makeLead")}
                  </Button>
                )}
              </div>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
