import { type ContextType, createContext, useContext, useMemo } from "react";
import type { LinkCardsContext } from "../markdown/body";
import type { TextEntry } from "./model/model";

type CreateCards = ContextType<typeof LinkCardsContext>;

/** The cards that stand in the place of a message's links, by its session, if the chat has several, and its event. */
export type CardsOfMessage = (sessionId: string, seq: number) => CreateCards;

export const MessageCardsContext = createContext<CardsOfMessage | null>(null);

/** The session whose turn has come to its end, "" in a chat of one session; null while the coworker is at work. */
export const FinishedTurnContext = createContext<string | null>(null);

/** Null until the coworker has done its work: what it links may not be there yet. */
export function useMessageCards({ seq, streaming, subject }: TextEntry): CreateCards {
  const sessionId = useContext(FinishedTurnContext);
  return useCardsOf(streaming || subject !== undefined ? null : sessionId, seq);
}

/** The cards of one message; null where the session is. */
export function useCardsOf(sessionId: string | null, seq: number): CreateCards {
  const cardsOf = useContext(MessageCardsContext);
  return useMemo(
    () => (cardsOf && sessionId !== null ? cardsOf(sessionId, seq) : null),
    [cardsOf, sessionId, seq],
  );
}
