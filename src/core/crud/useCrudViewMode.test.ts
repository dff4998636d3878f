/*
 * Checks how a register's view mode is picked and how it is stored, with a real Pinia store and a
 * mocked preference service. The choosing tests put values in the store and read the computed
 * results. The saving tests let the mocked service answer or fail, then look at what was sent and
 * at the mode the session ends up with.
 */
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { getUserPreference, saveUserPreference } from "@/core/preferences/service";
import { type CrudViewMode, useAppStore } from "@/core/stores/app";
import { useCrudViewMode } from "./useCrudViewMode";

vi.mock("@/core/preferences/service", () => ({ getUserPreference: vi.fn(), saveUserPreference: vi.fn() }));

beforeEach(() => {
  setActivePinia(createPinia());
  vi.resetAllMocks();
  // Comes after the reset, which would otherwise wipe the silent stub. Failed saves are logged
  // rather than thrown, so the last test reads this spy.
  vi.spyOn(console, "error").mockImplementation(() => {});
});

describe("the view mode", () => {
  // Each row drops one more source: the screen's own mode wins, "auto" passes to the user's choice
  // here, then to the general default, and with nothing set "overlay" remains.
  it.each<[CrudViewMode | "auto" | undefined, CrudViewMode | undefined, CrudViewMode | undefined, CrudViewMode]>([
    ["modal", "side", "tabs", "modal"],
    ["auto", "side", "tabs", "side"],
    ["auto", undefined, "tabs", "tabs"],
    [undefined, undefined, undefined, "overlay"],
  ])("is %s of the screen, %s of the user here, %s everywhere: %s", (propViewMode, viewMode, byDefault, expected) => {
    const store = useAppStore();
    if (viewMode) store.setScreenPreference("Tag", { viewMode });
    if (byDefault) store.setDefaultCrudViewMode(byDefault);
    expect(useCrudViewMode({ screenKey: "Tag", propViewMode }).effectiveViewMode.value).toBe(expected);
  });

  it("fills in the size that the user did not choose", () => {
    useAppStore().setScreenPreference("Tag", { modalWidth: "60%" });
    expect(useCrudViewMode({ screenKey: "Tag" }).modalConfig.value).toEqual({ width: "60%", height: "85%" });
  });
});

describe("saving the view mode", () => {
  it("keeps what else the user's record holds", async () => {
    vi.mocked(getUserPreference).mockResolvedValue({
      theme: "dark",
      screens: { Tag: { extra_json: `{"columns":[1]}` }, Org: { extra_json: "{}" } },
    });
    await useCrudViewMode({ screenKey: "Tag" }).saveViewModePreference("side");
    expect(saveUserPreference).toHaveBeenCalledWith({
      theme: "dark",
      screens: { Tag: { extra_json: `{"columns":[1],"viewMode":"side"}` }, Org: { extra_json: "{}" } },
    });
  });

  // The store is set after the awaited save, so the rejected first call leaves "overlay" and the
  // second, which resolves, gives "tabs".
  it("as the default changes the session only once it is stored", async () => {
    vi.mocked(saveUserPreference).mockRejectedValueOnce(new Error("offline"));
    const { effectiveViewMode, saveViewModePreference } = useCrudViewMode();
    await saveViewModePreference("tabs", true);
    expect(effectiveViewMode.value).toBe("overlay");
    await saveViewModePreference("tabs", true);
    expect(effectiveViewMode.value).toBe("tabs");
  });

  // Even reading the stored record fails here, yet the choice holds for the session and the
  // promise does not reject.
  it("goes on with the chosen mode when the server fails", async () => {
    vi.mocked(getUserPreference).mockRejectedValue(new Error("offline"));
    const { effectiveViewMode, saveViewModePreference } = useCrudViewMode({ screenKey: "Tag" });
    await saveViewModePreference("modal");
    expect(effectiveViewMode.value).toBe("modal");
    expect(console.error).toHaveBeenCalledWith("Erro ao salvar preferência de viewMode:", expect.any(Error));
  });
});
