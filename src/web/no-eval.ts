import { z } from "zod";

// The page's policy forbids generated code: without this the first check would try it and be reported.
z.config({ jitless: true });
