import { afterAll, beforeAll, expect, it } from "vitest";
import { FrentistaSchema } from "#schema/frentista/frentista_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { fuelLitres } from "../../../src/modules/forecourt/shared/fuel.ts";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";

let station: TestCompanies;
let ana: Context;
let diesel = "";
let customer = "";

beforeAll(async () => {
  station = await makeWholeCompanies([{ id: "posto", name: "Posto" }]);
  ana = station.as("posto.admin");
  diesel = ana.records(ProdutoSchema).create({
    nome: "Diesel S10",
    codigoAnp: "820101034",
    valorUnitario: 5.899,
    precoVendaAprazo: 5.999,
    un: "LT",
    situacao: "ATIVO",
  }).id!;
  customer = ana.records(PersonSchema).create({ name: "Transportes Vale" }).id!;
});
afterAll(() => station.close());

const post = <T = Record<string, never>>(path: string, body: object) => station.call<T>(ana, "POST", path, body);

it("registers keep one record for each number, and never sell fuel for nothing", async () => {
  const { bico } = await post<{ bico: Record<string, unknown> }>("/bicos/create", {
    bico: { numero: 1, numBomba: " 01 ", numTanque: "02", produtoId: diesel },
  });
  expect(bico).toMatchObject({
    numBomba: "01",
    numTanque: "2",
    produtoNome: "Diesel S10",
    preco: 5.899,
    precoAprazo: 5.999,
  });
  expect(
    await outcome(post("/bicos/create", { bico: { numero: 1, numBomba: "1", numTanque: "1", produtoId: diesel } })),
  ).toContain("Número");
  const oil = ana.records(ProdutoSchema).create({ nome: "Água", valorUnitario: 3 }).id!;
  expect(await outcome(post("/posto/tanques/create", { tanque: { numero: 1, nome: "T1", produtoId: oil } }))).toContain(
    "código ANP",
  );
});

it("a credential is nobody else's, is never answered, and is not the code that everybody reads at the pump", async () => {
  const people = ["Davi", "Rosa"].map((name) => ana.records(PersonSchema).create({ name }).id!);
  const make = (pessoaId: string, more: object) =>
    post<{ frentista: Record<string, unknown> }>("/posto/frentistas/create", { frentista: { pessoaId, ...more } });
  const { frentista } = await make(people[0], { codigo: "A1B2", credencial: "9041" });
  expect(frentista).toMatchObject({ pessoaNome: "Davi", temCredencial: true });
  expect(frentista.credencial).toBeFalsy();
  expect(await outcome(make(people[1], { codigo: "C3D4", credencial: "9041" }))).toContain("Escolha outra credencial");
  expect(await outcome(post("/posto/frentistas/identifica", { credencial: "A1B2" }))).toContain("não reconhecida");
  expect(await post("/posto/frentistas/identifica", { credencial: "9041" })).toMatchObject({
    frentista: { pessoaId: people[0] },
  });
  // An update without the credential keeps it.
  await station.call(ana, "PUT", "/posto/frentistas/update", {
    id: frentista.id,
    frentista: { ...frentista, codigo: "Z9" },
  });
  expect(await post("/posto/frentistas/identifica", { credencial: "9041" })).toMatchObject({
    frentista: { codigo: "Z9" },
  });
  // The restored attendant's credential is taken.
  await station.call(ana, "DELETE", `/posto/frentistas/${frentista.id}`);
  await make(people[1], { codigo: "C3D4", credencial: "9041" });
  expect(() => ana.records(FrentistaSchema).restore(String(frentista.id))).toThrow("é de outro agora");
});

it("a plate is one vehicle, however it is typed", async () => {
  const { veiculo } = await post<{ veiculo: { placa: string } }>("/posto/veiculos/create", {
    veiculo: { placa: "abc-1d23", pessoaId: customer },
  });
  expect(veiculo).toMatchObject({ placa: "ABC1D23", pessoaNome: "Transportes Vale" });
  expect(
    await outcome(post("/posto/veiculos/create", { veiculo: { placa: "ABC 1D23", pessoaId: customer } })),
  ).toContain("Placa");
});

it("engine oil counts for no limit of a fleet's fuel", () => {
  const produtos = [
    { codigoAnp: "820101034", quantidade: 40 },
    { codigoAnp: "620501001", quantidade: 2 },
  ];
  expect(fuelLitres({ produtos })).toBe(40);
});
