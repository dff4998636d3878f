// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import { saveUserPreference } from "@/core/preferences/service";
import { useTrainingPanel } from "./panel";
import { TrainingService } from "../TrainingService";

// Vitest lifts this above the imports, so the panel gets the replacement and no preference is
// really saved.
vi.mock("@/core/preferences/service", () => ({ saveUserPreference: vi.fn() }));
/**
 * Set on the prototype, because the panel makes a new service each time it asks.
 */
const summary = vi.spyOn(TrainingService.prototype, "getPercentage");

let hasRoom: boolean;
beforeEach(() => {
  hasRoom = true;
  // Looks at `hasRoom` only when asked, so a test can still change it after this setup.
  vi.stubGlobal("matchMedia", () => ({ matches: hasRoom, addEventListener() {} }));
  vi.clearAllMocks();
  // One lesson in four is done, so by default there is a reason to open.
  summary.mockResolvedValue({ total: 4, percentage: 25 });
  // A fresh store for each test, or an open panel would carry over into the next.
  setActivePinia(createPinia());
});

it("comes by itself once, and again only for whoever asks", async () => {
  const panel = useTrainingPanel();
  await panel.openIfIncomplete();
  expect([panel.isOpen, panel.cameByItself]).toEqual([true, true]);
  expect(saveUserPreference).toHaveBeenCalledWith({ trainingAutoOpenDismissed: true });
  panel.close();
  // Stays closed as the first opening has noted the dismissal in the user's preferences.
  await panel.openIfIncomplete();
  expect(panel.isOpen).toBe(false);
  await panel.openIfIncomplete({ ignoreDismissed: true });
  expect(panel.isOpen).toBe(true);
});

it("makes room for the first list where it has come by itself, but stays for whoever has opened it", async () => {
  // Only the narrower limit is met: the start page fits beside the panel, a list such as
  // `/produtos` asks for 1600 and does not.
  vi.stubGlobal("matchMedia", (query: string) => ({ matches: query.includes("1100"), addEventListener() {} }));
  const panel = useTrainingPanel();
  await panel.openIfIncomplete();
  panel.makeRoom("/produtos");
  expect(panel.isOpen).toBe(false);
  panel.open();
  panel.makeRoom("/produtos");
  expect(panel.isOpen).toBe(true);
});

it.each<[string, () => void]>([
  ["on a small screen", () => (hasRoom = false)],
  ["when all lessons are done", () => summary.mockResolvedValue({ total: 4, percentage: 100 })],
  ["without lessons", () => summary.mockResolvedValue({ total: 0, percentage: 0 })],
  ["when nobody knows", () => summary.mockRejectedValue(new Error("Sem conexão"))],
])("stays away %s", async (_, arrange) => {
  arrange();
  const panel = useTrainingPanel();
  await panel.openIfIncomplete();
  // Where it stays away nothing may be saved either, or the user's single automatic opening would
  // be used up unseen.
  expect([panel.isOpen, vi.mocked(saveUserPreference).mock.calls.length]).toEqual([false, 0]);
});
