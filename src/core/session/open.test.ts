// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { createMemoryHistory, createRouter } from "vue-router";
import * as service from "@/core/preferences/service";
import { useAppStore } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";
import { openSession } from "./open";

it("follows the favourites and pinned tabs that the same user changes in another window", async () => {
  setActivePinia(createPinia());
  vi.spyOn(service, "getUserPreference").mockResolvedValue({ favoriteMenus: ["/pedidos"], theme: "light" });
  vi.spyOn(useConfigStore(), "load").mockResolvedValue(undefined as never);
  const store = useAppStore();
  // Must come before openSession(): the session is opened for this token, and the user id is part
  // of the storage key, here "preferences:ana".
  store.setInfoLogin({ token: "t", userId: "ana" });
  await openSession(createRouter({ history: createMemoryHistory(), routes: [{ path: "/", component: {} }] }));

  const tell = (userId: string, favoriteMenus: string[]) => {
    const key = `preferences:${userId}`;
    // Has the shape that the session itself saves, because restorePreferences() assigns these
    // fields to the store as they are.
    localStorage.setItem(key, JSON.stringify({ userPreferences: { favoriteMenus }, screenPreferences: {} }));
    // A browser sends this event only to the other windows, never to the one that wrote, so the
    // test raises it itself.
    window.dispatchEvent(new StorageEvent("storage", { key }));
  };
  tell("ana", ["/pedidos", "/produtos"]);
  // Another user's key differs from "preferences:ana", so the listener ignores it.
  tell("bruno", ["/tags"]);
  // There is no theme, because the stored preferences replace the old object instead of being
  // merged into it.
  expect(store.userPreferences).toEqual({ favoriteMenus: ["/pedidos", "/produtos"] });
  vi.restoreAllMocks();
});
