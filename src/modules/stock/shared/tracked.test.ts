// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { BatchControlService } from "./BatchControlService";
import { withNewSerial } from "../serialChange";

it("a batch sends its quantity only where somebody has typed another one", () => {
  const service = new BatchControlService();
  service.setRecord({ id: "1", batchNumber: "A", quantity: 8 });
  expect(service.prepareRecord(service.record)).toEqual({ id: "1", batchNumber: "A" });
  service.record.quantity = 7.65;
  expect(service.prepareRecord(service.record)).toMatchObject({ quantity: 7.65 });
});

it("lists ask for what the caller names, and for batches in use unless a state is asked for", () => {
  const service = new BatchControlService();
  const request = (params: Record<string, unknown>) => service.buildListRequest(params);
  expect(request({ main: "x", productId: "p", stockId: "s", status: "" })).toEqual({
    filter: { main: "x" },
    productIds: ["p"],
    stockIds: ["s"],
  });
  expect(request({ emUso: true })).toMatchObject({ filter: { conditions: [{ fieldName: "status" }] } });
  const asked = [{ fieldName: "status", value: "BATCH_STATUS_DEPLETED" }];
  expect(request({ emUso: true, conditions: asked })).toEqual({ filter: { conditions: asked } });
});

it("a new serial number leaves the old one and the reason with the unit", () => {
  const unit = { serialNumber: "A1", components: [{ description: "Motor", serialNumber: "M9" }], notes: "Revisado" };
  const day = new Date(2027, 0, 5);
  expect(withNewSerial(unit, { serialNumber: " B 2 ", reason: " Troca " }, day)).toEqual({
    serialNumber: "B2",
    components: [...unit.components, { description: "Série anterior", serialNumber: "A1" }],
    notes: "Revisado\n05/01/2027: série alterada de A1 para B2. Motivo: Troca",
  });
  expect(withNewSerial({ serialNumber: "A1" }, { serialNumber: "A1", reason: "x" }, day)?.notes).toBe(
    "05/01/2027: série alterada de A1 para A1. Motivo: x",
  );
  expect(withNewSerial(unit, { serialNumber: "B2", reason: "  " })).toBeUndefined();
});
