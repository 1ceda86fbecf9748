/*
 * Draws the card on which a person approves, removes or dismisses what a coworker proposed in one
 * turn, and its folded form once all of it is set up. The rows come from the stored chat; what is
 * under way, such as the busy line, an open folder question or the last result, comes from
 * useCardState. The buttons hand everything to proposalActions and change no state themselves.
 * Once the chat says that the setup has begun, the card also follows it, so that a page opened
 * later still learns how it ends.
 */
import type { Chat } from "@mivo/shared/records/chat";
import type { OnboardingProposal } from "@mivo/shared/records/onboarding-proposals";
import { type ReactNode, useCallback, useEffect, useRef } from "react";
import { type ProposalGroup, proposalName } from "../../../coworkers/open-proposals";
import { featureOff } from "../../../device/bridge";
import { useI18n } from "../../../i18n/use-i18n";
import { chatHash } from "../../../router/hashes";
import { getChats, useChatValue, useCoworkers, useProjects, useSettings } from "../../../stores/records";
import { Button, IconButton, LINK_BUTTON_CLASSES } from "../../../ui/button";
import { AlertLine, ConfirmDialog } from "../../../ui/dialog";
import { focusableElements } from "../../../ui/focus";
import { Icon } from "../../../ui/icon";
import { IconTile } from "../../../ui/icon-tile";
import type { IconName } from "../../../ui/icons";
import { useKeptFocus } from "../../../ui/kept-focus";
import { NavLink } from "../../../ui/nav-link";
import { initialOf } from "../../../ui/page-classes";
import { useOpenChat } from "../../open/open-chat";
import { PromptCard } from "../../transcript/permission/prompt";
import { StepCard } from "../../transcript/step-card";
import {
  cardHeading,
  countNew,
  type NameSources,
  type ProposalCardModel,
  type ProposalRow,
  proposalRows,
  proposedName,
  rowText,
  targetName,
  teammateName,
  withFormer,
} from "./rows";
import {
  type FolderQuestion,
  PROPOSAL_SERVICES,
  type ProposalServices,
  proposalActions,
  useCardState,
} from "./under-way";

/**
 * The Record type asks for an icon for each kind, so a new kind of proposal does not compile until
 * it has one here.
 */
const ICONS: Readonly<Record<OnboardingProposal["kind"], IconName>> = {
  project: "folder",
  task: "check",
  teammate: "user",
  teammate_change: "user",
};

interface ProposalsProps {
  readonly chatId: string;
  readonly group: ProposalGroup;
}

interface CardProps extends ProposalsProps {
  /** In a list of what waits for the person, away from the chat. */
  readonly compact?: boolean;
  /**
   * The effect that follows the setup depends on this object: pass the same one on each render, or
   * following starts again each time.
   */
  readonly services?: ProposalServices;
}

/** Whoever was removed keeps their name with their chats. */
const formerName = (coworkerId: string): string | undefined =>
  getChats().find(({ value }) => value.coworker_id === coworkerId)?.value.coworker_name;

/**
 * Derives the card from the chat record. The reader stays the same function until the group
 * changes, so useChatValue is not handed a new one on each render; callers should keep the group
 * stable for the same reason.
 */
function useCardModel(chatId: string, group: ProposalGroup): ProposalCardModel | undefined {
  const read = useCallback((chat: Chat) => proposalRows(chat, group), [group]);
  return useChatValue(chatId, read);
}

/** What a coworker proposes to set up, for the person to approve or leave. */
export function OnboardingProposals({
  chatId,
  group,
  compact = false,
  services = PROPOSAL_SERVICES,
}: CardProps) {
  const i18n = useI18n();
  const { text, formatList } = i18n;
  const model = useCardModel(chatId, group);
  const coworkers = useCoworkers();
  const projects = useProjects();
  const { applying, approved, busy, question, result } = useCardState(chatId, group);
  // The effect below depends on this boolean and not on the model, so rows that change during the
  // setup do not call follow again. A model that is not there counts as not begun.
  const isBegun = model?.begun === true;
  useEffect(() => {
    if (isBegun) void proposalActions(chatId, group, services).follow();
  }, [isBegun, chatId, group, services]);
  // This return has to stay below the hooks, since React needs the same hooks in the same order on
  // each render.
  if (!model) return null;

  const { rows, dismissed, proposals } = model;
  // An approval given here also counts as complete when every row is applied, even if the model
  // does not say so yet. With two rows applied and one failed it stays open. An empty list would
  // pass the check too, but a count of 0 returns further down.
  const complete = model.complete || (approved && rows.every(({ status }) => status === "applied"));
  const agent = coworkers.find(({ id }) => id === model.coworkerId)?.value.name ?? "Mivo";
  const count = rows.length;
  if (dismissed)
    return compact ? null : (
      <p className="text-secondary text-small">{text("chat.proposal.dismissed", { agent, count })}</p>
    );
  // An empty card has nothing to decide, and a finished one has no place in a list of what still
  // waits. In the chat itself the finished card stays visible.
  if (count === 0 || (compact && complete)) return null;

  // Supplies names for teammates and projects that can't be found any more: for a teammate the
  // name kept in a chat, if there is one, else a general text; for a project just a general text.
  const names = withFormer(
    { proposals, coworkers, projects },
    {
      teammate: (id) => formerName(id) ?? text("chat.proposal.formerTeammate"),
      project: () => text("chat.proposal.formerProject"),
    },
  );
  const actions = proposalActions(chatId, group, services);
  // While a folder question is open, the setup waits for the person and not the other way round.
  // The card then does not count as working, although applying is still true: the dismiss button
  // is drawn, but disabled.
  const isWorking = applying && question === null;
  const heading = cardHeading(rows, agent, isWorking, i18n);
  const meta = compact && (
    <span className="flex items-center gap-space-6">
      <span aria-hidden="true" className="font-semibold">
        {initialOf(agent)}
      </span>
      {text("chat.proposal.meta", { agent, chat: model.title })}
    </span>
  );
  // A complete card gets this far only when it is not compact, so meta is false whenever
  // SettledFrame, which does not draw it, is chosen.
  const Frame = complete ? SettledFrame : PromptCard;
  return (
    <Frame label={text("chat.proposal.title", { agent, count })} meta={meta}>
      {compact && !isWorking ? (
        <p className="wrap-anywhere">
          {text("chat.proposal.summary", {
            agent,
            count,
            names: formatList(rows.map(({ proposal }) => proposalName(proposal, names.coworkers))),
          })}
        </p>
      ) : (
        <div className="flex flex-col gap-space-2">
          <p className="wrap-anywhere font-semibold">{heading.title}</p>
          {heading.body && <p className="text-pretty text-secondary text-small">{heading.body}</p>}
        </div>
      )}
      <ProposalList
        rows={rows}
        names={names}
        applying={applying}
        busy={busy}
        onRemove={(id) => void actions.remove(id)}
      />
      <HandoverLinks rows={rows} names={names} />
      {(!complete || compact) && (
        <div className="flex flex-wrap items-center gap-space-8">
          {!complete && (
            <CardButtons rows={rows} applying={applying} isWorking={isWorking} actions={actions} />
          )}
          {compact && (
            <NavLink href={chatHash(chatId)} track="needsYou.openChat" className={LINK_BUTTON_CLASSES}>
              {text("needsYou.openChat")}
            </NavLink>
          )}
        </div>
      )}
      {result !== true && (
        <AlertLine>
          {result === false ? text("chat.proposal.error") : text(result.key, { ...result.values, agent })}
        </AlertLine>
      )}
      {question && <FolderQuestionDialog question={question} agent={agent} />}
    </Frame>
  );
}

interface CardButtonsProps {
  readonly rows: readonly ProposalRow[];
  readonly applying: boolean;
  /** Something is being set up, which nobody can leave undone now. */
  readonly isWorking: boolean;
  readonly actions: ReturnType<typeof proposalActions>;
}

/**
 * Draws approve and dismiss. Dismiss disappears while something is being set up, and both are
 * disabled as long as an approval runs, so a second one can't be started from here.
 */
function CardButtons({ rows, applying, isWorking, actions }: CardButtonsProps) {
  const { text } = useI18n();
  // With two new rows the button approves 2; with none, only earlier attempts are left, and it
  // offers to try again.
  const fresh = countNew(rows);
  // True if a project that is not applied yet has no folder in its row. Where the native picker is
  // off, approve is then left out, because the question for a folder could not be answered;
  // dismiss remains.
  const needsPicker = rows.some(
    ({ proposal, status, folder }) =>
      proposal.kind === "project" && status !== "applied" && folder === undefined,
  );
  return (
    <>
      {!(needsPicker && featureOff("nativePicker")) && (
        <Button
          variant="primary"
          track="chat.proposal.approve"
          busy={applying}
          busyLabel={text("chat.proposal.busy")}
          disabled={applying}
          onClick={() => void actions.approve()}
        >
          {fresh > 0 ? text("chat.proposal.approve", { count: fresh }) : text("common.tryAgain")}
        </Button>
      )}
      {!isWorking && (
        <Button
          variant="secondary"
          track="chat.proposal.dismiss"
          disabled={applying}
          onClick={() => void actions.dismiss()}
        >
          {text("chat.proposal.dismiss")}
        </Button>
      )}
    </>
  );
}

interface FolderQuestionProps {
  readonly question: FolderQuestion;
  readonly agent: string;
}

/** Asks before the system's own dialog opens, which does not say what the folder is for. */
function FolderQuestionDialog({ question, agent }: FolderQuestionProps) {
  const { text, formatNumber } = useI18n();
  // Both ways out of the dialog call answer, so whoever waits for it hears true or false. The
  // index is shown as it comes, without adding 1.
  const { project, index, count, answer } = question;
  return (
    <ConfirmDialog
      open
      eyebrow={text("chat.proposal.folderStep", {
        index: formatNumber(index),
        count: formatNumber(count),
      })}
      title={text("chat.proposal.folderTitle", { name: project.name })}
      body={
        project.suggested_folder === undefined
          ? text("chat.proposal.folderBodyAnywhere")
          : text("chat.proposal.folderBody", { agent, folder: project.suggested_folder })
      }
      cancelLabel={text("chat.proposal.back")}
      confirmLabel={text("chat.proposal.folderChoose")}
      cancelTrack="chat.proposal.back"
      confirmTrack="chat.proposal.folderChoose"
      onCancel={() => answer(false)}
      onConfirm={() => answer(true)}
    />
  );
}

/** Nothing in it needs an answer any more. */
function SettledFrame({ label, children }: { readonly label: string; readonly children: ReactNode }) {
  return (
    <article aria-label={label} className="flex flex-col gap-space-12">
      {children}
    </article>
  );
}

interface ListProps {
  readonly rows: readonly ProposalRow[];
  readonly names: NameSources;
  readonly applying: boolean;
  /** The proposal that is being set up. */
  readonly busy: string | null;
  readonly onRemove: (proposalId: string) => void;
}

/**
 * Draws the lines and keeps the keyboard's place when one is removed. Names and applying go
 * through to each line unchanged in shared.
 */
function ProposalList({ rows, busy, onRemove, ...shared }: ListProps) {
  const list = useRef<HTMLUListElement>(null);
  // The place of the pressed button among the focusable elements of the list, which is not the row
  // number: lines without a button don't count. A ref is enough, as nothing drawn depends on it.
  const removed = useRef(0);
  // The button that removes a line goes with it: the keyboard goes on with the next one. Another line may come meanwhile.
  useKeptFocus(rows.map(({ proposal }) => proposal.proposal_id).join(), () => {
    // Looked up anew, because the pressed button is gone by now. If the second of three buttons
    // was pressed, index 1 now holds the former third; if it was the last, index 2 is past the end
    // and the new last button is taken. With no button left the result is undefined.
    const buttons = focusableElements(list.current);
    return buttons[removed.current] ?? buttons.at(-1);
  });
  return (
    <ul ref={list} className="flex flex-col gap-space-10">
      {rows.map((row) => {
        const id = row.proposal.proposal_id;
        const remove = () => {
          // Has to be read before onRemove, while the pressed button is still in the list and has
          // the focus. If the focus is elsewhere this gives -1, which finds no button later and so
          // leads to the last one.
          removed.current = focusableElements(list.current).findIndex((each) => each.matches(":focus"));
          onRemove(id);
        };
        // The key is the proposal's id, so the other lines keep their elements, and with them the
        // focus, when one goes. Only the line whose id equals busy is shown as being set up.
        return <ProposalLine key={id} {...shared} row={row} busy={busy === id} onRemove={remove} />;
      })}
    </ul>
  );
}

interface LineProps {
  readonly row: ProposalRow;
  readonly names: NameSources;
  readonly applying: boolean;
  readonly busy: boolean;
  readonly onRemove: () => void;
}

/**
 * The right side of a line takes the first form that fits: a state once there is one, then the
 * progress while an approval runs, and else the button that removes it. A failed line therefore
 * has no remove button, even when nothing is running.
 */
function ProposalLine({ row, names, applying, busy, onRemove }: LineProps) {
  const { text } = useI18n();
  const { proposal } = row;
  const name = proposalName(proposal, names.coworkers);
  const state = useRowState(row, names);
  return (
    <li className="flex items-start gap-space-10">
      <IconTile icon={ICONS[proposal.kind]} />
      <div className="flex min-w-0 flex-1 flex-col">
        <span className="wrap-anywhere font-semibold text-small">{name}</span>
        <span className="wrap-anywhere text-secondary text-small">
          {/* There is nothing left to choose then. */}
          {(row.status === "applied" && row.folder) || rowText(proposal, names, text)}
        </span>
      </div>
      {state ? (
        <span className={`flex max-w-[40%] shrink-0 gap-space-4 text-small ${state.colour}`}>
          <span className="flex h-lh items-center">
            <Icon name={state.icon} size={14} />
          </span>
          <span className="wrap-anywhere min-w-0">{state.label}</span>
        </span>
      ) : applying ? (
        <span role="status" className="shrink-0 text-secondary text-small">
          {text(busy ? "chat.proposal.busy" : "chat.proposal.waiting")}
        </span>
      ) : (
        <IconButton
          icon="x"
          track="chat.proposal.remove"
          label={text("chat.proposal.remove", { name })}
          onClick={onRemove}
        />
      )}
    </li>
  );
}

/** How far the proposal came; null while it waits for the person. */
function useRowState({ status, dependency }: ProposalRow, names: NameSources) {
  const { text } = useI18n();
  const secondary = "text-secondary";
  switch (status) {
    case "applied":
      return { icon: "check", colour: "text-success", label: text("chat.proposal.done") } as const;
    // A skipped proposal hangs on another one, whose name is put in the label so that the person
    // sees what held it up.
    case "skipped": {
      const label = text("chat.proposal.dependency", { name: proposedName(dependency ?? "", names) });
      return { icon: "clock", colour: secondary, label } as const;
    }
    case "cancelled":
      return { icon: "ban", colour: secondary, label: text("chat.proposal.cancelled") } as const;
    case "failed":
      return { icon: "circle-alert", colour: "text-danger", label: text("chat.proposal.failed") } as const;
    // The remaining statuses have no mark of their own; null lets ProposalLine show the progress
    // or the remove button instead.
    default:
      return null;
  }
}

/** Leads to the chats in which teammates got their tasks. */
function HandoverLinks({
  rows,
  names,
}: {
  readonly rows: readonly ProposalRow[];
  readonly names: NameSources;
}) {
  const { text } = useI18n();
  // Keyed by chat, so that tasks handed over in the same chat share one link. Two tasks in one
  // chat and a third in another give two links; the later of the two tasks gives the shared link
  // its name. Tasks without a chat yet are left out.
  const byChat = new Map(
    rows.flatMap(({ proposal, handoverChatId: id }) =>
      proposal.kind === "task" && id !== undefined ? [[id, proposal] as const] : [],
    ),
  );
  if (byChat.size === 0) return null;
  return (
    <div className="flex flex-col items-start gap-space-6">
      {[...byChat].map(([id, task]) => {
        // Null means that the task belongs to no project; the link is then named after the
        // teammate instead.
        const project = targetName(task, names);
        return (
          <NavLink
            key={id}
            href={chatHash(id)}
            track={project === null ? "chat.proposal.openChat" : "chat.proposal.openThread"}
            className={`wrap-anywhere ${LINK_BUTTON_CLASSES}`}
          >
            {project === null
              ? text("chat.proposal.openChat", { name: teammateName(task, names) })
              : text("chat.proposal.openThread", { name: project })}
          </NavLink>
        );
      })}
    </div>
  );
}

/** The card, folded into a line once all of it is set up. */
export function ProposalSummary({ chatId, group }: ProposalsProps) {
  const { text } = useI18n();
  const { display_density } = useSettings();
  const model = useCardModel(chatId, group);
  const { writing } = useOpenChat();
  // Nothing of the card is left to press.
  const isComplete = model?.complete ?? true;
  // When the card becomes complete its buttons go, and writing resumes in place of them. The void
  // makes the callback return no element to focus. A model that is not there counts as complete,
  // so a finished card that loads late is no change.
  useKeptFocus(isComplete, () => void (isComplete && writing.resume()));
  const card = <OnboardingProposals chatId={chatId} group={group} />;
  // Only the model's own complete folds the card, not the earlier sign that OnboardingProposals
  // goes by. Dismissed and empty cards are passed on as they are, since that component already
  // decides what to show for them.
  if (!model?.complete || model.dismissed || model.rows.length === 0) return card;
  return (
    <StepCard
      summary={text("chat.proposal.completeSummary", { count: model.rows.length })}
      state="done"
      density={display_density}
      details={card}
    />
  );
}
