import { defineConfig } from "vitest/config";

/** Tests that start real programs need their time on a busy machine. */
const patience = {
  testTimeout: 360_000,
  hookTimeout: 360_000,
  expect: { poll: { timeout: 90_000 } },
  setupFiles: ["scripts/test-patience.mjs"],
};

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "unit",
          environment: "node",
          include: ["packages/**/*.test.ts", "src/**/*.test.{ts,tsx}", "platform/**/*.test.ts"],
          ...patience,
          benchmark: { include: ["{packages,src,platform}/**/*.bench.ts"] },
        },
      },
      {
        test: {
          name: "e2e",
          environment: "node",
          include: ["e2e/**/*.test.ts"],
          ...patience,
          setupFiles: [...patience.setupFiles, "e2e/tell-of-failures.ts"],
        },
      },
    ],
  },
});
