// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import type { Router } from "vue-router";
import { followNotificationClicks, openNotification } from "./clicks";
import { handOverNotificationClick } from "@/core/guests";
import { switchOrg } from "@/core/session/switchOrg";
import { useAppStore } from "@/core/stores/app";

// By default no screen claims a click and each change of company succeeds; a test overrides one
// answer at a time.
vi.mock("@/core/guests", () => ({ handOverNotificationClick: vi.fn(async () => false) }));
vi.mock("@/core/session/switchOrg", () => ({ switchOrg: vi.fn(async () => true) }));

const push = vi.fn();
// The module keeps the router in a variable of its own, so one call serves all the tests. Only
// push is used of it, hence the cast.
followNotificationClicks({ push } as unknown as Router);

beforeEach(() => {
  vi.clearAllMocks();
  setActivePinia(createPinia());
  // Two companies, with "loja" as the current one: a click from "filial" needs a switch and one
  // from "loja" does not.
  useAppStore().setInfoLogin({ token: "t", orgs: [{ id: "loja" }, { id: "filial" }] });
  useAppStore().setCurrentOrg("loja");
});

const address = (path: string) => new URL(path, location.origin).href;

it("opens the notice's page, in the company that it comes from", async () => {
  // The full address is reduced to path, query and hash before it reaches the router.
  await openNotification({ url: address("/tags?id=1#top"), data: { org: "loja" } });
  expect(switchOrg).not.toHaveBeenCalled();
  expect(push).toHaveBeenCalledWith("/tags?id=1#top");

  await openNotification({ url: "/tags", data: { org: "filial" } });
  expect(vi.mocked(switchOrg).mock.calls[0][0]).toBe("filial");

  // A switch that answers false must leave the user on the present page, not open the notice in
  // the wrong company.
  vi.mocked(switchOrg).mockResolvedValueOnce(false);
  push.mockClear();
  await openNotification({ url: "/tags", data: { org: "filial" } });
  expect(push).not.toHaveBeenCalled();
});

// Each row stops at another point: the claim ends the click before its address is looked at, a
// foreign origin ends it inside openAddress, and a background action never gets that far.
it.each([
  ["a screen claims the click", { url: "/tags" }, true],
  ["the address is on another site", { url: "https://other.test/tags" }, false],
  [
    "the action works in the background",
    { url: "/tags", action: "ignore", data: { backgroundActions: ["ignore"] } },
    false,
  ],
])("opens nothing when %s", async (_, click, claimed) => {
  vi.mocked(handOverNotificationClick).mockResolvedValueOnce(claimed);
  await openNotification(click);
  expect(push).not.toHaveBeenCalled();
});

it("leads a visitor without a session to the page, whose sign-in comes first", async () => {
  // Without a session the click is not offered to the screens, and the address goes straight to
  // the router.
  useAppStore().logout();
  await openNotification({ url: "/tags", data: { org: "loja" } });
  expect(handOverNotificationClick).not.toHaveBeenCalled();
  expect(push).toHaveBeenCalledWith("/tags");
});
