import { afterAll, vi } from "vitest";
import { settings } from "../src/core/settings.ts";

const usual = { ...settings };

// Restore globals, timers and settings, so that the next test file starts with the usual ones.
afterAll(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  Object.assign(settings, usual);
});
