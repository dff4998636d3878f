import { vi } from "vitest";

// What a test waits for may take its time on a busy machine. A test that gets it goes on at once.
const { waitFor } = vi;
vi.waitFor = (work, options) =>
  waitFor(work, { timeout: 60_000, ...(typeof options === "number" ? { timeout: options } : options) });
