// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { normalizeFormDefaults } from "@/core/preferences/formDefaults";
import { setSessionData } from "@/core/session/restore";
import { useAppStore } from "./app";

// The store writes to sessionStorage, so both the storage and the Pinia instance must be new, or
// one case would sign in the next.
beforeEach(() => {
  sessionStorage.clear();
  setActivePinia(createPinia());
});

describe("session", () => {
  it("comes back after a reload, with the whole record of its company", () => {
    const org = { id: "a", name: "A", permissions: { "x.y.z": true } };
    const before = useAppStore();
    // The list holds only the id, so the name and permissions expected below can come only from
    // the current company's record.
    before.setInfoLogin({ token: "t", orgs: [{ id: "a" }], currentOrg: org });
    before.setCurrentOrg(org);
    // A new Pinia stands for the reload: the memory is gone, while sessionStorage remains.
    setActivePinia(createPinia());
    setSessionData();
    expect(useAppStore().infoLogin.token).toBe("t");
    expect(useAppStore().currentOrg).toEqual(org);
  });

  // The last column is what storage holds afterwards: unreadable text is removed, whereas valid
  // JSON without an id stays but opens no company.
  it.each([
    ["infoLogin", "{", null],
    ["currentOrg", "not json", null],
    ["currentOrg", '{"name":"A"}', '{"name":"A"}'],
  ])("%s holding %s starts nothing", (key, text, left) => {
    vi.spyOn(console, "warn").mockImplementation(() => undefined);
    sessionStorage.setItem(key, text);
    setSessionData();
    expect([useAppStore().isAuthenticated, useAppStore().currentOrg.id, sessionStorage.getItem(key)]).toEqual([
      false,
      "",
      left,
    ]);
  });

  it("leaves nothing behind when it ends", () => {
    const store = useAppStore();
    store.setInfoLogin({ token: "t" });
    // The session does not know this id, so the store makes a record of the id alone.
    store.setCurrentOrg("a");
    store.setUserPreferences({ theme: "claro" });
    // The second call must merge with the first, not replace it.
    store.setUserPreferences({ favoriteReports: [] });
    expect(store.userPreferences).toEqual({ theme: "claro", favoriteReports: [] });
    store.logout();
    expect([store.isAuthenticated, store.currentOrg.id, store.userPreferences, sessionStorage.length]).toEqual([
      false,
      "",
      {},
      0,
    ]);
  });

  // A listed key wins over "*", even when it is false, because the fallback applies only to
  // missing keys. Without a permissions record, nothing is granted.
  it.each([
    [{ "a.b.c": true }, "a.b.c", true],
    [{ "a.b.c": true }, "a.b.d", false],
    [{ "*": true, "a.b.c": false }, "a.b.c", false],
    [{ "*": true }, "estoque.produto.ai.fiscal", true],
    [undefined, "a.b.c", false],
  ])("permissions %j and %s", (permissions, key, expected) => {
    useAppStore().setCurrentOrg({ id: "a", permissions: permissions as Record<string, boolean> });
    expect(useAppStore().hasPermission(key)).toBe(expected);
  });
});

// Numeric strings become numbers; values out of range or unknown, such as 0, -1 or "many", give
// way to the defaults.
it.each([
  [
    { colCount: "3", labelLocation: "left", minColWidth: "240" },
    { colCount: 3, labelLocation: "left", minColWidth: 240 },
  ],
  [
    { colCount: 0, labelLocation: "right", minColWidth: -1 },
    { colCount: "auto", labelLocation: "top", minColWidth: 200 },
  ],
  [
    { colCount: "many", labelMode: "x", showColonAfterLabel: "yes" },
    { colCount: "auto", labelMode: "outside", showColonAfterLabel: false },
  ],
  [null, { colCount: "auto" }],
])("form layout %j", (given, expected) => {
  expect(normalizeFormDefaults(given)).toMatchObject(expected);
});
