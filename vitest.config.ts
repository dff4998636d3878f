import { defineConfig, mergeConfig } from "vitest/config";
import client from "./vite.config.ts";

export default mergeConfig(
  client,
  defineConfig({
    test: {
      include: ["src/**/*.test.ts", "gateway/**/*.test.ts", "scripts/**/*.test.ts"],
      environment: "node",
      setupFiles: ["scripts/patience.ts"],
      // Users work in São Paulo time; dates in tests are read there on every machine.
      env: { TZ: "America/Sao_Paulo", ORBIVA_THROWAWAY_DATA: "1" },
      // Checking passwords is slow by design, and slower still beside the other checks.
      testTimeout: 600_000,
      hookTimeout: 600_000,
      expect: { poll: { timeout: 60_000 } },
    },
  }),
);
