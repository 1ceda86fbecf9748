import { ALL_PROJECTS_HASH } from "../router/hashes";
import type { Route } from "../router/parse-route";
import { navigate } from "../router/router";
import { NewProjectDialog } from "./new-project";
import { ProjectsOverview } from "./overview";

interface ProjectsScreenProps {
  readonly route: Pick<Route, "name"> & { readonly fromOverview?: true };
}

/** The overview stays as it is while a new project stands over it. */
export const ProjectsScreen = ({ route }: ProjectsScreenProps) => (
  <>
    <ProjectsOverview />
    {route.name === "new-project" && (
      <NewProjectDialog onClose={() => navigate(route.fromOverview ? ALL_PROJECTS_HASH : "#/")} />
    )}
  </>
);
