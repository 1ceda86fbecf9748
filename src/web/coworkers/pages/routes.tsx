/*
 * Picks the page for the three routes that concern coworkers. A trained task goes to the same
 * `CoworkerProfile` as its coworker, only with `task` set.
 */
import type { CurrentRoute } from "../../router/router";
import { CoworkersPage } from "./coworkers-page";
import { CoworkerProfile } from "./profile";

type CoworkerRoute = Extract<CurrentRoute, { readonly name: "coworkers" | "coworker" | "trained-task" }>;

interface CoworkerRoutesProps {
  readonly route: CoworkerRoute;
  /** There is room for one column only. */
  readonly narrow: boolean;
}

export function CoworkerRoutes({ route, narrow }: CoworkerRoutesProps) {
  // Every name in `CoworkerRoute` has a case that returns, so no default is needed.
  switch (route.name) {
    case "coworkers":
      return <CoworkersPage narrow={narrow} />;
    case "coworker":
      return <CoworkerProfile coworkerId={route.coworkerId} tab={route.tab} task={null} narrow={narrow} />;
    case "trained-task":
      return <CoworkerProfile coworkerId={route.coworkerId} tab="tasks" task={route.task} narrow={narrow} />;
  }
}
