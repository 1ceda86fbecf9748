import { createParallelQueue } from "@mivo/shared/values/in-parallel";

/**
 * For questions that the Runtime answers only once an AI app has: that can take long. A browser has six connections to
 * the Runtime, one of them for what that tells by itself, and some have to stay free for the person.
 */
export const askApp = createParallelQueue(3);
