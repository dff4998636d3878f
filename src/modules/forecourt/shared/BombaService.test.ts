/*
 * Checks that cloning keeps what describes the model and blanks what identifies one unit. The
 * clone replaces the record the service holds, so the test inspects service.record after the call.
 */
import { expect, it } from "vitest";
import { BombaService } from "./BombaService";

it("copies a pump for another one of its model, without the seals and interventions of the first", () => {
  const service = new BombaService();
  const intervencoes = [{ id: "1", leituras: [{ numeroBico: 1, encerranteAntes: 5000, encerranteDepois: 0 }] }];
  service.setRecord({
    id: "1",
    numero: "1",
    modelo: "Dupla",
    numeroSerie: "A7",
    lacres: [{ numero: "9" }],
    intervencoes,
  });
  service.cloneRecord();
  expect(service.record).toMatchObject({ numero: "", modelo: "Dupla", numeroSerie: "", lacres: [], intervencoes: [] });
});
