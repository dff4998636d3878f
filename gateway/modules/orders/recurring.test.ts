import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { addMonths } from "../../../src/core/money/dueDates.ts";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { orders } from "./shared/orders.ts";

let shop: TestCompanies;
let ana: Context;
let renewContracts: typeof import("./recurring.rules.ts").renewContracts;

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ({ renewContracts } = await import("./recurring.rules.ts"));
  ana = shop.as("loja.admin");
  ana.records(ServicoSchema).create({ nome: "Manutenção", valorUnitario: 200 }, "manutencao");
  ana.records(ProdutoSchema).create({ nome: "Máquina", un: "UN", valorUnitario: 900, situacao: "ATIVO" }, "maquina");
});
afterAll(() => shop.close());

const contract = async (more: PedidoJson["contract"] = {}) => {
  const pedido = {
    tipo: "TIPO_CONTRACT", pessoa: { nome: "Rita" }, servicos: [{ servicoId: "manutencao", quantidade: 1, descontoValor: 20 }], produtos: [{ produtoId: "maquina", comodato: true }],
    contract: { recurrenceType: "MONTHLY", recurrenceIncrement: 1, recurrenceDueDate: "2031-01-31T12:00:00-03:00", startDate: "2030-12-31T12:00:00-03:00", ...more },
  };
  return (await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", { pedido })).pedido;
};
const days = ({ contract: { dueDate, recurrenceDueDate } = {} }: PedidoJson) => [dueDate?.slice(0, 10), recurrenceDueDate?.slice(0, 10)];

it("makes each cycle of a contract once, also those that are missing", async () => {
  const first = await contract();
  const system = shop.system.constructor as typeof Context;
  const clock = new system(shop.store, { orgId: "loja" });
  const machine = () => ana.records(ProdutoSchema).get("maquina").quantidadeEstoqueTotal;
  const stock = machine();
  expect(await renewContracts(clock, "2031-01-30")).toEqual({ made: 0, problems: [] });
  expect((await renewContracts(clock, "2031-03-02")).made).toBe(2);
  expect((await renewContracts(clock, "2031-03-02")).made).toBe(0);
  expect(machine()).toBe(stock);
  // A page that was opened before writes the contract as it knows it.
  await shop.call(ana, "PUT", `/pedidos/${first.id}`, { pedido: { contract: first.contract }, updateMask: { paths: ["contract"] } });
  expect((await renewContracts(clock, "2031-03-02")).made).toBe(0);

  const cycles = orders(ana).list({ match: { tipo: "TIPO_CONTRACT" }, orderBy: [{ fieldName: "numero" }] });
  expect(cycles.map(({ valorTotal, situacao, contract: { number, renewalNumber } = {} }) => [valorTotal, situacao, number, renewalNumber])).toEqual([
    [180, "PENDENTE", String(first.numero), undefined], [180, "PENDENTE", String(first.numero), 1], [180, "PENDENTE", String(first.numero), 2],
  ]);
  expect(cycles.slice(1).map(days)).toEqual([["2031-01-31", "2031-02-28"], ["2031-02-28", "2031-03-31"]]);
  expect(cycles[0]).toMatchObject({ contract: { recurrenceCreatedId: cycles[1].id }, recorrencias: [{ numero: cycles[1].numero }] });
});

it("goes on with the coming cycle when nobody names its day", async () => {
  const { contract: made = {} } = await contract({ recurrenceDueDate: undefined, startDate: "2020-05-10T12:00:00-03:00", autoRenewDisabled: true });
  const next = dayOf(made.recurrenceDueDate!);
  expect([next > today(), next <= addMonths(today(), 1), next.slice(8)]).toEqual([true, true, "10"]);
});

it("a copy is a contract of its own, without the cycles that the original has had", async () => {
  const { id } = await contract({ recurrenceDueDate: "2020-02-10T12:00:00-03:00", startDate: "2020-01-10T12:00:00-03:00", renewalNumber: 3 });
  const { pedido: copy } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", `/pedidos/${id}/clone`);
  const { number, renewalNumber, recurrenceDueDate } = copy.contract!;
  expect([number, renewalNumber, dayOf(recurrenceDueDate!)]).toEqual([String(copy.numero), undefined, addMonths(today(), 1)]);
  for (const made of [id!, copy.id!]) orders(ana).remove(made);
});

it("lets a contract end", async () => {
  await contract({ autoRenewDisabled: true });
  await contract({ status: "CONTRACT_STATUS_SUSPENDED" });
  const gone = await contract();
  await shop.call(ana, "POST", `/pedidos/${gone.id}/cancel`, { reason: "Encerrado" });
  expect((await renewContracts(ana, "2031-03-02")).made).toBe(0);
});
