export const EN_TRAINING = {
  "training.typing": "{agent} is typing…",
  "training.yourTurn": "Your turn: reply to {agent}",
  "training.ownFolder": "{agent}’s folder",
  "training.composer.label": "Reply to {agent}",
} as const;
