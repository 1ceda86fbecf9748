import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import type { I18n } from "../../i18n/use-i18n";
import type { SendQueue } from "../../stores/send-queue";
import type { BannerSpec } from "../../ui/banner-spec";
import type { ChatBlock } from "../delivery/chat-delivery";
import { commandErrorBanner, sessionStateBanner } from "../notices/command-error";
import type { CommandRetry } from "../notices/command-retry";
import { relayBusyBanner } from "../notices/relay-busy";

interface BannerFacts {
  readonly chatId: string;
  readonly agent: string;
  readonly folder: string | undefined;
  /** What the AI app has to say about the last turn. */
  readonly notice: BannerSpec | null;
  readonly block: ChatBlock;
  /** How many messages wait. */
  readonly queued: number;
  readonly recovered: SendQueue["recovered"];
  readonly failure: RuntimeErrorData | null;
  readonly commands: Pick<CommandRetry, "inFlight" | "retry" | "take">;
  /** How long the relay has asked to wait. */
  readonly waitSeconds: number | null;
  /** Does again what failed. */
  readonly onRetry?: (() => void) | undefined;
  /** That the history could not be read. */
  readonly history: BannerSpec | null;
}

interface ChatBanners {
  /** Above the transcript. */
  readonly banner: BannerSpec | null;
  /** Above the composer. */
  readonly notice: BannerSpec | null;
}

/** What is about the person's next message stands where they write it. */
export const showsComposerNotice = ({
  notice,
  failure,
  block,
}: Pick<BannerFacts, "notice" | "failure" | "block">): boolean =>
  notice !== null || failure !== null || (block !== "none" && block !== "archived");

/** The one thing that the chat has to say in each of its two places. */
export function chatBanners(text: I18n["text"], facts: BannerFacts): ChatBanners {
  const { chatId, agent, folder, notice, block, failure, commands, waitSeconds, onRetry, history } = facts;
  const state =
    notice ??
    (failure
      ? commandErrorBanner(text, failure, { agent, folder, sessionId: chatId })
      : sessionStateBanner(text, block, agent, facts.queued, facts.recovered));
  const retry = notice ? undefined : onRetry;
  const shown = relayBusyBanner(text, agent, state, failure, commands, waitSeconds, retry);
  return showsComposerNotice(facts)
    ? { banner: null, notice: shown ?? history }
    : { banner: shown, notice: history };
}
