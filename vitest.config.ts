import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "unit",
          environment: "node",
          include: ["packages/**/*.test.ts", "src/**/*.test.{ts,tsx}", "platform/**/*.test.ts"],
          // Tests that start real programs need their time on a busy machine.
          testTimeout: 20_000,
          hookTimeout: 20_000,
          benchmark: { include: ["{packages,src,platform}/**/*.bench.ts"] },
        },
      },
      {
        test: {
          name: "e2e",
          environment: "node",
          include: ["e2e/**/*.test.ts"],
          testTimeout: 30_000,
          hookTimeout: 60_000,
        },
      },
    ],
  },
});
