import type { Condition } from "./condition";

const HOUR = 3_600_000;

/** How much of the plan is used, as Claude Code's adapter tells it with its work. */
export function planUsage({ plan_used, limited_until }: Condition, now = Date.now()) {
  const meter = (meterId: string, hours: number, window: string, usedPercent: number) => {
    const end = Math.ceil((now + 1) / (hours * HOUR)) * hours * HOUR;
    return { meterId, label: meterId, window, usedPercent, resetsAt: new Date(end).toISOString() };
  };
  const session = meter("five_hour", 5, "PT5H", plan_used);
  const reached = {
    ...session,
    usedPercent: 100,
    status: "exceeded",
    resetsAt: limited_until ?? session.resetsAt,
  };
  return {
    pools: [
      {
        poolId: "plan",
        label: "Plan usage",
        state: "available",
        meters: [
          limited_until ? reached : session,
          meter("seven_day", 168, "P7D", Math.round(plan_used / 3)),
        ],
      },
      {
        poolId: "seven_day_opus",
        label: "Opus weekly",
        state: "available",
        meters: [meter("seven_day", 168, "P7D", Math.round(plan_used / 2))],
      },
    ],
  };
}
