/*
 * Checks that a follow-up service order keeps customer and object but drops the details of the
 * visit.
 */
import { expect, it } from "vitest";
import { nextServiceOrder } from "./nextServiceOrder";

it("a customer's next service order is about the same thing, with a defect of its own", () => {
  const thing = { numeroSerie: "SN-1", tipoObjetoId: "t", tipoObjetoNome: "Celular", marcaNome: "Lumen", modelo: "A5" };
  const order = {
    id: "1",
    pessoa: { id: "p", nome: "Rita" },
    os: { ...thing, defeitoReclamado: "Não liga", km: "10" },
  };
  const { pessoa, os } = nextServiceOrder(order);
  expect(pessoa).toEqual(order.pessoa);
  // Going through JSON drops keys that are undefined, here chassi and marcaId, which the object
  // never had.
  expect(JSON.parse(JSON.stringify(os))).toEqual(thing);
});
