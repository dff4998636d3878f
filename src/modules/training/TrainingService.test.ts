/*
 * Runs the service against a local test server, which answers every request with the current
 * `body` and records what was asked.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { settings } from "@/core/settings";
import { startTestServer } from "@/core/services/testServer";
import { TrainingService } from "./TrainingService";

let server: Awaited<ReturnType<typeof startTestServer>>;
/**
 * Read anew at each request, so a test may replace it after the server has started.
 */
let body: object = {};
beforeEach(async () => {
  server = await startTestServer(() => ({ body }));
  settings.serverUrl = server.address;
});
afterEach(() => server.close());

const service = new TrainingService();
const store = { currentOrg: { id: "loja" } };

it("asks for the lessons of what the company can use", async () => {
  // Without a company not even the base module is asked for.
  expect(service.getUserAccessibleModules({ currentOrg: { id: "" } })).toEqual([]);
  expect(await service.getPercentage(store)).toEqual({ total: 0, percentage: 0 });
  expect(server.requests[0].body.orgModules).toEqual(expect.arrayContaining(["inicio", "cadastros"]));
});

it("takes a status of a newer server as a lesson still open", async () => {
  // One known status, one unknown and one missing: the last two must both come out as open, and
  // still count among the three lessons.
  body = { modules: [{ steps: [{ userStatus: "COMPLETED" }, { userStatus: "WATCHED_TWICE" }, {}] }], percentage: 33 };
  const { modules } = await service.getByOrg(store);
  expect(modules![0].steps!.map(({ userStatus }) => userStatus)).toEqual(["COMPLETED", "PENDING", "PENDING"]);
  expect(await service.getPercentage(store)).toEqual({ total: 3, percentage: 33 });
});
