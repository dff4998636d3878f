/*
 * Checks that an edit made between sending the settings and receiving the answer survives the
 * save.
 */
import { expect, it, vi } from "vitest";
import { ShipmentConfigService } from "./ShipmentConfigService";

it("keeps what is typed while the settings are being saved", async () => {
  const service = new ShipmentConfigService();
  service.record.templateSmsDelivered = "Chegou";
  // The edit happens inside the replaced call, after update has taken its copy; the answer returns
  // that copy with an id.
  vi.spyOn(service, "call").mockImplementation(async (_method, request) => {
    service.record.templateSmsFailed = "Ninguém em casa";
    return { config: { ...(request as { config: object }).config, id: "1" } };
  });
  await service.update();
  expect(service.record).toMatchObject({
    id: "1",
    templateSmsDelivered: "Chegou",
    templateSmsFailed: "Ninguém em casa",
  });
});
