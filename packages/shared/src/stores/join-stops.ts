/** One function that ends several things, such as subscriptions, in their order. */
export const joinStops = (stops: readonly (() => void)[]) => (): void => {
  for (const stop of stops) stop();
};
