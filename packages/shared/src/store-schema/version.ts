import { APP_MIGRATIONS } from "./app";
import { CORE_MIGRATIONS } from "./core";

/** The store schema that this build supports; a core step outweighs any number of app steps. */
export const SCHEMA_VERSION = CORE_MIGRATIONS.length * 65_536 + APP_MIGRATIONS.length;
