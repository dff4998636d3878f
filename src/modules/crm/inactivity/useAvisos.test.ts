/*
 * Checks the paged list of notices and the switch of a rule's filter, without a server or a
 * component. The stub service records each offset and keeps the function that answers it, so the
 * test can let an answer arrive after the rule has changed.
 */
import { expect, it } from "vitest";
import { filtroDaRegra } from "./filtroDaRegra";
import { useAvisos } from "./useAvisos";

it("asks for the next page from where the list ends, and drops what belongs to another rule", async () => {
  const answers: ((page: { id: string }[]) => void)[] = [];
  const offsets: number[] = [];
  const service = {
    record: { id: "a" } as { id?: string },
    avisos: (_: string, offset: number) =>
      new Promise<{ id: string }[]>((done) => void (offsets.push(offset), answers.push(done))),
  };
  // With a page size of 2, the two notices of the first answer make a full page, so more are
  // expected.
  const { avisos, temMais, carregaAvisos } = useAvisos(service, 2);
  const first = carregaAvisos();
  answers[0]!([{ id: "1" }, { id: "2" }]);
  await first;
  expect([avisos.value.length, temMais.value]).toEqual([2, true]);
  // Asks from offset 2 for rule "a" and is still waiting when "b" opens.
  const late = carregaAvisos(false);
  service.record = { id: "b" };
  const other = carregaAvisos();
  answers[1]!([{ id: "3" }]);
  answers[2]!([{ id: "9" }]);
  await Promise.all([late, other]);
  // Notice "3" is missing because its request was overtaken. One notice is less than a page, so
  // nothing more is expected.
  expect([avisos.value, temMais.value, offsets]).toEqual([[{ id: "9" }], false, [0, 2, 0]]);
  service.record = {};
  await carregaAvisos();
  // A rule without an id empties the list and sends no request, so there are still three offsets.
  expect([avisos.value, offsets.length]).toEqual([[], 3]);
});

it("opens a filter that has conditions, and empties it when it is switched off", () => {
  const record: { filtroCliente?: object } = { filtroCliente: { orConditions: [{ fieldName: "uf" }] } };
  const { filtrar, ligado } = filtroDaRegra(() => record, "filtroCliente");
  // The conditions alone open the filter; the switch itself has not been touched.
  expect([ligado.value, filtrar.value]).toEqual([false, true]);
  filtrar.value = false;
  expect(record.filtroCliente).toBeUndefined();
});
