import { useEffect, useReducer } from "react";

/** The time, anew each time the screen is drawn, which is at least once a minute. */
export function useMoment(): Date {
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    const timer = setInterval(redraw, 60_000);
    return () => clearInterval(timer);
  }, []);
  return new Date();
}
