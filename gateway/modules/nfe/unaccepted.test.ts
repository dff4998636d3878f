/*
 * Runs the check for unaccepted supplier notes on a test company and reads what it reports from
 * the admin's inbox.
 */
import "../../core/zone.ts";
import { expect, it } from "vitest";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { inboxOf } from "../../core/notifications.ts";
import { findRoute } from "../../core/routes.ts";
import { makeTestCompanies } from "../../core/testCompanies.ts";
import { tellUnaccepted } from "./unaccepted.rules.ts";

it("a supplier's note that nobody accepts is named once, before its first bill is due, unless that is known", () => {
  const companies = makeTestCompanies([{ id: "shop", name: "Loja" }], findRoute);
  const shop = companies.as("shop.admin");
  const arrive = (numero: number, days: number, situacao = "PENDENTE") =>
    shop.records(NfeSchema).create({
      tipo: "nfeentrada",
      situacao,
      numero,
      dataHoraEmissao: startOf(addDays(today(), -20)),
      pessoa: { id: `of ${numero}`, nome: "Vidros Sul" },
      duplicatas: [28, 0].map((later) => ({ valor: 600, vencimento: startOf(addDays(today(), days + later)) })),
    });
  const told = () => {
    tellUnaccepted(shop);
    return inboxOf(shop, "shop.admin").map(({ body }) => body!.split("\n").slice(0, -1));
  };
  // A note's earliest bill counts, from 7 days late to 3 days ahead: 2 days is named, 4 is too
  // early, -30 too late, although that note's second bill falls at -2. Note 4 fits the window but
  // matches the title typed below.
  for (const [numero, days] of [
    [1, 2],
    [2, 4],
    [3, -30],
    [4, 1],
  ] as const)
    arrive(numero, days);
  const typed = { tipo: "pag", situacao: "PENDENTE", pessoaId: "of 4", valor: 1200 } as const;
  shop.records(ContasSchema).create({ ...typed, vencimento: startOf(addDays(today(), 1)) });

  // Without an accepted note the check returns before it stores any ids, so note 1 can still be
  // named once note 5 arrives.
  expect(told()).toEqual([]);
  arrive(5, 1, "ACEITA");
  expect(told()).toEqual([["NF-e 1, Vidros Sul: R$ 600,00 em 02/04/2027"]]);
  // Note 1 is among the stored ids by now, so another run adds no message.
  expect(told()).toHaveLength(1);
  companies.close();
});
