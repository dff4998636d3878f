import { globSync, readFileSync } from "node:fs";
import { defineConfig, mergeConfig } from "vitest/config";
import client from "./vite.config.ts";

const files = ["src", "gateway", "scripts"]
  .flatMap((part) => globSync(`${part}/**/*.test.ts`))
  .map((name) => ({ name, text: readFileSync(name, "utf8") }));
const of = (condition: RegExp) => files.filter(({ text }) => condition.test(text)).map(({ name }) => name);

/** They change modules, or read them anew, and need a world of their own. */
const alone = of(/\bvi\.(mock|doMock|resetModules)\(/);
const withPage = of(/^\/\/ @vitest-environment happy-dom/);

/** Files that share what their worker has read: to read the gateway or the client takes longer than most of them. */
const together = (name: string, include: string[], exclude: string[], more: string[] = []) => ({
  extends: true as const,
  test: { name, include, exclude: [...exclude, ...alone], isolate: false, setupFiles: ["scripts/tidy.ts", ...more] },
});

export default mergeConfig(
  client,
  defineConfig({
    test: {
      environment: "node",
      setupFiles: ["scripts/patience.ts"],
      // Users work in São Paulo time; dates in tests are read there on every machine.
      env: { TZ: "America/Sao_Paulo", ORBIVA_THROWAWAY_DATA: "1" },
      // Checking passwords is slow by design, and slower still beside the other checks.
      testTimeout: 600_000,
      hookTimeout: 600_000,
      expect: { poll: { timeout: 60_000 } },
      projects: [
        together("gateway", ["gateway/**/*.test.ts"], [], ["gateway/wholeGateway.ts"]),
        together("client", ["{src,scripts}/**/*.test.ts"], withPage),
        together("pages", withPage, [], ["scripts/tidyPage.ts"]),
        { extends: true, test: { name: "alone", include: alone } },
      ],
    },
  }),
);
