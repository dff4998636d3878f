/*
 * Checks how ContaService recognises a bill that is already there, and what it sends once the user
 * has said that it is another one. The first two tests replace crudList by a small list in memory
 * that applies the filters it is given, so both the search and the choice among its results are
 * tested. The last one replaces the call beneath and looks at the request.
 */
import { expect, it, vi } from "vitest";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { BaseService } from "@/core/services/BaseService";
import { ContaService } from "./ContaService";

it("a bill that was entered before is recognised, also a few days apart and after many others of the same amount", async () => {
  const service = new ContaService("pag");
  const valor = 99.9;
  const known = { numero: 99, valor, vencimento: "2027-06-30T03:00:00Z" };
  // Sixty bills of the same amount stand before the right ones. A search that was not narrowed by
  // date could fill its limit with them and never see the known bill.
  const older = Array.from({ length: 60 }, (_, numero) => ({ numero, valor, vencimento: "2026-03-10T03:00:00Z" }));
  const former = { numero: 98, valor, vencimento: "2027-06-23T03:00:00Z" };
  // Dates are compared as text, which works because all have the same ISO form; "~" sorts after
  // every digit, so a missing upper bound excludes nothing. A missing limit would return an empty
  // list.
  vi.spyOn(service, "crudList").mockImplementation(async ({ vencimentoGte = "", vencimentoLte = "~", limit } = {}) =>
    [...older, former, known]
      .filter(({ vencimento }) => vencimento >= String(vencimentoGte) && vencimento <= String(vencimentoLte))
      .slice(0, Number(limit)),
  );
  const like = (day: string, parcelas = 0) =>
    service.likeNew({ pessoaId: "fibra", valor, vencimento: `${day}T03:00:00Z`, parcelas });
  // 27 June is three days from the known bill and four from the former, so the nearer one wins. 15
  // July is too far away, and a bill in three instalments matches nothing, even on the very day.
  expect(await Promise.all([like("2027-06-27"), like("2027-07-15"), like("2027-06-30", 3)])).toEqual([
    known,
    undefined,
    undefined,
  ]);
});

it("a tax that nobody is named for is known by its very cents, or as what comes each month", async () => {
  const service = new ContaService("pag");
  const known: ContasJson[] = [
    { numero: 7, descricao: "DAS", valor: 1234.56, vencimento: "2027-03-22T03:00:00Z" },
    { numero: 8, descricao: "Comissão", valor: 80.45, vencimento: "2027-03-22T03:00:00Z", pessoaId: "lia" },
    ...(["DAS Simples Nacional", "Vale transporte do Rui"] as const).map((descricao, place) => ({
      ...{
        numero: 9 + place,
        descricao,
        valor: 1100,
        tipo: "pag",
        situacao: "PENDENTE",
        periodicidade: "MENSAL" as const,
      },
      vencimento: "2027-03-22T03:00:00Z",
    })),
  ];
  // Amounts are compared as numbers, other fields as text. A condition on situacao always passes,
  // because some of the bills here have none.
  const fits = (one: ContasJson, { fieldName, operator, value = "" }: FilterConditionJson) => {
    const own = one[fieldName as "valor" | "pessoaId"];
    if (operator === "GTE") return Number(own) >= Number(value);
    if (operator === "LTE") return Number(own) <= Number(value);
    return fieldName === "situacao" || String(own) === value;
  };
  vi.spyOn(service, "crudList").mockImplementation(async ({ conditions = [] } = {}) =>
    known.filter((one) => (conditions as FilterConditionJson[]).every((condition) => fits(one, condition))),
  );
  const like = async (valor: number, pessoaId?: string, descricao = "DARF") =>
    (await service.likeNew({ valor, pessoaId, descricao, vencimento: "2027-03-20T03:00:00Z" }))?.numero;
  // The exact cents find bill 7, with or without a person given. Bill 8 belongs to "lia", so "rui"
  // doesn't get it, and 1200 under "DARF" is like nothing.
  expect(await Promise.all([like(1234.56), like(1234.56, "receita"), like(80.45, "rui"), like(1200)])).toEqual([
    7,
    7,
    undefined,
    undefined,
  ]);
  // 1200 is not 1100, so here the description decides: the month in it doesn't matter, but another
  // person's name does.
  const ofMonth = ["DAS abril", "DAS 04/2027", "Vale transporte da Lia"].map((text) => like(1200, undefined, text));
  expect(await Promise.all(ofMonth)).toEqual([9, 9, undefined]);
  // Each colleague's bus fares cost as much: one question will do.
  const fares: unknown[] = [];
  // One after another, since each fare must be in the list before the next is asked for. Caio's
  // finds Bia's, number 11; by Edu's turn two such fares exist and nothing is asked.
  for (const [place, name] of ["Bia", "Caio", "Edu"].entries()) {
    const fare = { descricao: `Passagens ${name}`, valor: 187.2, vencimento: "2027-03-22T03:00:00Z" };
    fares.push(await like(187.2, undefined, fare.descricao));
    known.push({ numero: 11 + place, ...fare });
  }
  expect(fares).toEqual([undefined, 11, undefined]);
});

it("whoever has said that a bill is another one isn't asked again", async () => {
  const service = new ContaService("pag");
  const call = vi.spyOn(BaseService.prototype, "call").mockResolvedValue({ contas: { id: "1" } });
  for (const isAnother of [true, false]) {
    service.isAnother = isAnother;
    await service.crudCreate();
  }
  // The user's word goes out as mesmaDivida false; otherwise the field is left out rather than
  // sent as true.
  expect(call.mock.calls.map(([, request]) => (request as { mesmaDivida?: boolean }).mesmaDivida)).toEqual([
    false,
    undefined,
  ]);
});
