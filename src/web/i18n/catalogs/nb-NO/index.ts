/*
 * Builds the complete Norwegian catalog by joining the tables for each area of the app with the
 * texts that modules supply for nb-NO. The imports are evaluated first, so the tables exist before
 * the join runs, and the join itself happens once, when this module loads. The result is the
 * catalog that the neighbouring first.ts passes on.
 */
import { joinTables } from "../join";
import { moduleTexts } from "../modules";
import { NB_ACTIVITY } from "./activity";
import { NB_BRAINSTORM } from "./brainstorm";
import { NB_CALL } from "./call";
import { NB_CHANGE } from "./change";
import { NB_CHAT_CONVERSATION } from "./chat-conversation";
import { NB_CHAT_VIEWS } from "./chat-views";
import { NB_COMMON } from "./common";
import { NB_CONNECTORS } from "./connectors";
import { NB_COPY_BOARD } from "./copy-board";
import { NB_COWORKER } from "./coworker";
import { NB_COWORKERS } from "./coworkers";
import { NB_DESKTOP_ONLY } from "./desktop-only";
import { NB_DICTATION } from "./dictation";
import { NB_ENGINES } from "./engines";
import { NB_ERRORS } from "./errors";
import { NB_FIRST_RUN } from "./first-run";
import { NB_FRAME } from "./frame";
import { NB_HEALTH } from "./health";
import { NB_LIMITS } from "./limits";
import { NB_MARKETPLACE } from "./marketplace";
import { NB_NEEDS_YOU } from "./needs-you";
import { NB_NEW_CHAT } from "./new-chat";
import { NB_NEW_PROJECT } from "./new-project";
import { NB_PROFILE } from "./profile";
import { NB_PROJECT } from "./project";
import { NB_REPORT } from "./report";
import { NB_SETTINGS } from "./settings";
import { NB_SETUP } from "./setup";
import { NB_SIDEBAR } from "./sidebar";
import { NB_SIGN_IN } from "./sign-in";
import { NB_SKILLS } from "./skills";
import { NB_STATUS } from "./status";
import { NB_TRAINING } from "./training";
import { NB_VOICE } from "./voice";
import { NB_WEB } from "./web";

/**
 * A new table needs both an import and an argument here; with the import alone its texts never
 * enter the catalog. The module texts are spread because they come as a sequence of tables, each
 * becoming its own argument after the named ones. NB_FRAME sits after NB_SETUP, outside the
 * alphabetical order, so check how joinTables treats repeated keys before reordering.
 */
export const NB_NO_CATALOG = joinTables(
  NB_ACTIVITY,
  NB_BRAINSTORM,
  NB_CALL,
  NB_CHANGE,
  NB_CHAT_CONVERSATION,
  NB_CHAT_VIEWS,
  NB_COMMON,
  NB_CONNECTORS,
  NB_COPY_BOARD,
  NB_COWORKER,
  NB_COWORKERS,
  NB_DESKTOP_ONLY,
  NB_DICTATION,
  NB_ENGINES,
  NB_ERRORS,
  NB_FIRST_RUN,
  NB_HEALTH,
  NB_LIMITS,
  NB_MARKETPLACE,
  NB_NEEDS_YOU,
  NB_NEW_CHAT,
  NB_NEW_PROJECT,
  NB_PROFILE,
  NB_PROJECT,
  NB_REPORT,
  NB_SETTINGS,
  NB_SETUP,
  NB_FRAME,
  NB_SIDEBAR,
  NB_SIGN_IN,
  NB_SKILLS,
  NB_STATUS,
  NB_TRAINING,
  NB_VOICE,
  NB_WEB,
  ...moduleTexts("nb-NO"),
);
