import { afterAll, vi } from "vitest";
import { settings } from "../src/core/settings.ts";

const usual = { ...settings };

// The next file of tests finds the world as this one has found it.
afterAll(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  Object.assign(settings, usual);
});
