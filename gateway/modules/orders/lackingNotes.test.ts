import "./orders.rules.ts";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { afterAll, expect, it } from "vitest";
import { catalogs } from "../../core/catalogs.ts";
import { findRoute } from "../../core/routes.ts";
import { makeTestCompanies } from "../../core/testCompanies.ts";

const companies = makeTestCompanies([{ id: "petshop", name: "Pet shop" }], findRoute);
afterAll(companies.close);

it("a sale of goods and services lacks a note until it has both", async () => {
  const ana = companies.as("petshop.admin");
  const goods = { valorTotalProduto: 90 };
  const services = { valorTotalServico: 110 };
  const [nfce, nfse] = [{ nfceSituacao: "AUTORIZADA" }, { nfseSituacao: "AUTORIZADA" }];
  const sales: Record<string, PedidoJson> = {
    goods,
    "goods, noted": { ...goods, nfeSituacao: "AUTORIZADA" },
    "goods, cancelled note": { ...goods, nfceSituacao: "CANCELADA" },
    services,
    "services, noted": { ...services, ...nfse },
    "both, goods noted": { ...goods, ...services, ...nfce },
    "both, services noted": { ...goods, ...services, ...nfse },
    "both, noted": { ...goods, ...services, ...nfce, ...nfse },
    "service sold as a product": { ...goods, temProdutoServico: true, semMercadoria: true },
    "service sold as a product, noted": { ...goods, temProdutoServico: true, semMercadoria: true, ...nfse },
    "service as a product beside goods, goods noted": { ...goods, temProdutoServico: true, ...nfce },
    nothing: {},
  };
  for (const [id, sale] of Object.entries(sales))
    ana.records(PedidoSchema).create({ tipo: "ped", situacao: "FECHADO", ...sale }, id);
  const found = async (value: string) => {
    const filter = { conditions: [{ fieldName: "faltaNota", value }] };
    const { pedidoList } = await companies.call<{ pedidoList: PedidoJson[] }>(ana, "POST", "/pedidos/list", { filter });
    return pedidoList.map(({ id }) => id!).sort();
  };
  const lacking = [
    "both, goods noted",
    "both, services noted",
    "goods",
    "goods, cancelled note",
    "service as a product beside goods, goods noted",
    "service sold as a product",
    "services",
  ];
  expect(await found("true")).toEqual(lacking);
  expect(await found("false")).toEqual(
    Object.keys(sales)
      .filter((id) => !lacking.includes(id))
      .sort(),
  );
});

it.each([
  ["os", "os"],
  ["contrato", "TIPO_CONTRACT"],
  ["autorizacao", "TIPO_AUTHORIZATION"],
  ["carteirinha", "TIPO_CONTRACTSALES"],
])("who sells otherwise than by orders finds those without a note as shops do: %s", async (module, tipo) => {
  const ana = companies.as("petshop.admin");
  const filter = { conditions: [{ fieldName: "faltaNota", operator: "EQUALS", value: "true" }] };
  const found = async () => {
    const answer = await companies.call<{ filteredTotal?: string }>(ana, "POST", "/filters/facets", { module, filter });
    return Number(answer.filteredTotal);
  };
  const before = await found();
  ana.records(PedidoSchema).create({ tipo, situacao: "FECHADO", valorTotalServico: 60 });
  expect(catalogs.get(module)!.presets!.some(({ name }) => name === "Sem nota em 3 meses")).toBe(true);
  expect(await found()).toBe(before + 1);
});

it("what was sold on the first day of last month stands there when that month is billed", async () => {
  const ana = companies.as("petshop.admin");
  const sale = {
    tipo: "ped",
    situacao: "FECHADO",
    dataHoraFechamento: "2027-02-01T12:00:00.000Z",
    valorTotalServico: 80,
  };
  ana.records(PedidoSchema).create(sale, "batch");
  const { conditions } = catalogs.get("pedido")!.presets!.find(({ id }) => id === "withoutNote")!;
  const { pedidoList } = await companies.call<{ pedidoList: PedidoJson[] }>(ana, "POST", "/pedidos/list", {
    filter: { conditions },
  });
  expect(pedidoList.map(({ id }) => id)).toEqual(["batch"]);
});
