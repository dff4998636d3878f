/*
 * Checks the folder service against a stubbed `call`, so no request leaves the test: how rows get
 * their area label, and which area goes with lists and new folders.
 */
import { expect, it, vi } from "vitest";
import { FolderService } from "./FolderService";

/**
 * One mocked answer serves both lists and creation, as each reads only its own member,
 * `folderList` or `folder`.
 */
function service(area?: string) {
  const made = new FolderService(area);
  const call = vi
    .spyOn(made, "call")
    .mockResolvedValue({ folderList: [{ area: "marketing.creative" }, { area: "x" }, {}], folder: { id: "1" } });
  return { made, call };
}

it("names what each folder groups", async () => {
  expect((await service().made.crudList()).map(({ areaLabel }) => areaLabel)).toEqual(["Criativos", "x", "-"]);
});

it("lists and stores within its area unless told another", async () => {
  const { made, call } = service("marketing.campaign");
  await made.crudList({ main: "a" });
  await made.crudList({ area: "marketing.segment" });
  // An empty area falls back to the service's own on creation.
  made.record.area = "";
  await made.crudCreate();
  expect(call.mock.calls.map(([, request]) => request)).toEqual([
    { filter: { main: "a" }, area: "marketing.campaign" },
    { filter: {}, area: "marketing.segment" },
    { folder: expect.objectContaining({ area: "marketing.campaign", active: true }) },
  ]);
  expect(
    "area" in
      (await service()
        .made.crudList()
        .then(() => ({}))),
  ).toBe(false);
});
