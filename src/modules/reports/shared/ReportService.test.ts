/*
 * Runs the service against a test server to check how saving a layout recovers from a conflict.
 * The server answers each PUT with the next entry of a prepared queue and any other request with
 * the colleague's newer fields, which is what the read after a refusal finds.
 */
import { afterEach, expect, it } from "vitest";
import { settings } from "@/core/settings";
import { startTestServer, type TestAnswer } from "@/core/services/testServer";
import { ReportService } from "./ReportService";

let server: Awaited<ReturnType<typeof startTestServer>>;
afterEach(() => server.close());

it("a layout that was refused for a colleague's change is saved the next time, also when that answer is lost", async () => {
  const [read, changed] = [{ updatedAt: "2026-03-06T10:00:00.000Z" }, { updatedAt: "2026-03-06T11:00:00.000Z" }];
  const saves: TestAnswer[] = [
    { status: 409, body: { code: "CHANGED_MEANWHILE", message: "Bruno gravou outro valor" } },
    { status: 502, text: "" },
    { body: { report: { id: "r" } } },
  ];
  server = await startTestServer(({ method }) =>
    method === "PUT" ? saves.shift()! : { body: { report: { id: "r", fields: changed } } },
  );
  settings.serverUrl = server.address;
  const service = new ReportService();
  const save = () => service.saveLayout("r", { id: "r", template: "{}", fields: read });
  await expect(save()).rejects.toMatchObject({ code: "CHANGED_MEANWHILE" });
  await expect(save()).rejects.toBeDefined();
  await save();
  const sent = server.requests.filter(({ method }) => method === "PUT");
  // The first save sends the fields of 10:00; the refusal makes the service fetch those of 11:00,
  // which both later saves send.
  expect(sent.map(({ body }) => body.report.fields)).toEqual([read, changed, changed]);
  expect(sent[2]!.headers.requestid).toBe(sent[1]!.headers.requestid);
});
