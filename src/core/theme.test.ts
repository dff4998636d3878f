// @vitest-environment happy-dom
import { readFileSync } from "node:fs";
import { afterEach, describe, expect, it, vi } from "vitest";
import { applySavedTheme, applyTheme, themes } from "@/core/theme";

/**
 * The path is relative to the working directory, so the tests must run from the project's root.
 */
const startScript = readFileSync("public/start.js", "utf8");
const root = document.documentElement;
/**
 * Sorted, so that the order in which classes were added makes no difference.
 */
const classes = () => [...root.classList].sort().join(" ");

describe("theme", () => {
  afterEach(() => {
    localStorage.clear();
    vi.unstubAllGlobals();
  });

  // A difference would show as a flash between the start page and the application.
  it.each(["", "removed-theme", ...themes.map(({ name }) => name)])(
    "'%s' looks the same before and after start-up",
    (name) => {
      // Both answers of the media query are tried, since a theme may depend on it.
      for (const matches of [true, false]) {
        vi.stubGlobal("matchMedia", () => ({ matches, addEventListener() {} }));
        localStorage.setItem("dx-theme", name);
        new Function(startScript)();
        const first = classes();
        // The script's classes are still on the root here, so any that applySavedTheme adds or
        // removes shows as a difference.
        applySavedTheme();
        expect(classes()).toBe(first);
      }
    },
  );

  it("keeps a choice on the device unless told otherwise", () => {
    applyTheme("azul-escuro");
    applyTheme("claro", { persistLocalTheme: false });
    expect(classes()).toBe("theme-claro");
    // The second choice changed only the page, so the stored "azul-escuro" comes back.
    applySavedTheme();
    expect(classes()).toBe("dark theme-azul");
  });
});
