import { globSync, readFileSync } from "node:fs";
import { defineConfig, mergeConfig, type TestProjectInlineConfiguration } from "vitest/config";
import client from "./vite.config.ts";

const files = ["src", "gateway", "scripts"]
  .flatMap((part) => globSync(`${part}/**/*.test.ts`))
  .map((name) => ({ name, text: readFileSync(name, "utf8") }));
const of = (condition: RegExp) => files.filter(({ text }) => condition.test(text)).map(({ name }) => name);

/** They change modules, or read them anew, and need a world of their own. */
const alone = of(/\bvi\.(mock|doMock|resetModules)\(|^import \* as (\w+)[^]*\bvi\.spyOn\(\2,/m);
const withPage = of(/^\/\/ @vitest-environment happy-dom/);

/** Files that share what their worker has read: to read the gateway or the client takes longer than most of them. */
const together = (
  name: string,
  include: string[],
  exclude: string[],
  more: TestProjectInlineConfiguration["test"] = {},
) => ({
  extends: true as const,
  test: { name, include, exclude: [...exclude, ...alone], isolate: false, setupFiles: ["scripts/tidy.ts"], ...more },
});

export default mergeConfig(
  client,
  defineConfig({
    test: {
      environment: "node",
      setupFiles: ["scripts/patience.ts"],
      // Users work in São Paulo time; dates in tests are read there on every machine.
      env: {
        TZ: "America/Sao_Paulo",
        ORBIVA_THROWAWAY_DATA: "1",
        NODE_OPTIONS: `${process.env.NODE_OPTIONS ?? ""} --import=${new URL("scripts/clock.js", import.meta.url).href}`,
      },
      // Checking passwords is slow by design, and slower still beside the other checks.
      testTimeout: 600_000,
      hookTimeout: 600_000,
      expect: { poll: { timeout: 60_000 } },
      projects: [
        together("gateway", ["gateway/**/*.test.ts"], [], {
          setupFiles: ["scripts/tidy.ts", "gateway/wholeGateway.ts"],
          // Node reads the gateway as it is, and quicker.
          experimental: { viteModuleRunner: false },
        }),
        together("client", ["{src,scripts}/**/*.test.ts"], withPage),
        together("pages", withPage, [], { setupFiles: ["scripts/tidy.ts", "scripts/tidyPage.ts"] }),
        { extends: true, test: { name: "alone", include: alone.filter((name) => !withPage.includes(name)) } },
        {
          extends: true,
          test: {
            name: "pages alone",
            include: alone.filter((name) => withPage.includes(name)),
            setupFiles: ["scripts/tidyPage.ts"],
          },
        },
      ],
    },
  }),
);
