import { expect, it, vi } from "vitest";
import { ShipmentConfigService } from "./ShipmentConfigService";

it("keeps what is typed while the settings are being saved", async () => {
  const service = new ShipmentConfigService();
  service.record.templateSmsDelivered = "Chegou";
  vi.spyOn(service, "call").mockImplementation(async (_method, { config }: never) => {
    service.record.templateSmsFailed = "Ninguém em casa";
    return { config: { ...(config as object), id: "1" } } as never;
  });
  await service.update();
  expect(service.record).toMatchObject({
    id: "1",
    templateSmsDelivered: "Chegou",
    templateSmsFailed: "Ninguém em casa",
  });
});
