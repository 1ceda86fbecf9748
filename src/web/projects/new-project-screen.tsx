/*
 * Shows the new project dialog as a screen of its own; closing leads to all projects or to "#/",
 * depending on the route.
 */
import { ALL_PROJECTS_HASH } from "../router/hashes";
import { navigate } from "../router/router";
import { NewProjectDialog } from "./new-project";

interface NewProjectScreenProps {
  readonly route: { readonly fromOverview?: true };
}

export const NewProjectScreen = ({ route }: NewProjectScreenProps) => (
  <NewProjectDialog onClose={() => navigate(route.fromOverview ? ALL_PROJECTS_HASH : "#/")} />
);
