import { z } from "zod";

/** The signed-in account as its owner scope: a JSON list of organization, user and "local". */
export const AppScopeSchema = z.string().min(1).max(512);
