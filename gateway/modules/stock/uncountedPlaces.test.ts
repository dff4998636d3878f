/*
 * Plays eight weeks in which a cashier carries a watch to the repair place and a ring to the shop
 * window, and the manager sells a ring from the window. Each week the weekly word is sent and the
 * manager's last notice is read. The place without sales must be asked about and the window must
 * not.
 */
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { memberOf } from "../../core/access/companies.ts";
import { inboxOf } from "../../core/notifications.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { tellWeek } from "../../core/weekWord.ts";
import { moveStock } from "./shared/moveStock.ts";

let shop: TestCompanies;
beforeAll(async () => void (shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }])));
afterAll(() => shop.close());

it("what staff has carried to a place where nothing moves is asked for once in a while, and what is sold from there isn't", async () => {
  const boss = shop.as("loja.admin");
  const user = { name: "Ester", email: "ester@x.example", username: "ester", defaultOrgId: "loja" };
  shop.system.users.create({ ...user, orgs: { loja: memberOf("loja", "cashier") } }, "ester");
  for (const id of ["Relógio", "Anel"])
    boss.records(ProdutoSchema).create({ nome: id, valorUnitario: 900, precoCusto: 450 }, id);
  const place = (nome: string) => boss.records(EstoqueSchema).create({ nome, situacao: "ESTOQUE_SITUACAO_ATIVO" }).id!;
  const [shelf, repairs, window] = [place("Loja"), place("Assistência"), place("Vitrine")];
  let document = 0;
  // Carrying is two documents, an exit from the shelf and an entry elsewhere. The rule pairs them
  // by user, product, quantity and day, so both are booked by the same person at the same faked
  // time.
  const carry = (produtoId: string, estoqueId: string) => {
    for (const line of [
      { quantidade: -1, estoqueId: shelf },
      { quantidade: 1, estoqueId },
    ])
      moveStock(shop.as("ester"), { origem: "AJUSTE", origemId: `${document++}` }, [
        { lineId: "1", produtoId, ...line },
      ]);
  };
  const start = Date.now();
  const asked: string[] = [];
  for (let week = 0; week < 8; week++) {
    vi.useFakeTimers({ toFake: ["Date"], now: start + 7 * week * 86_400_000 });
    carry("Relógio", repairs);
    carry("Anel", window);
    // The sale must be later than the carrying, as the rule looks only at movements after it.
    vi.setSystemTime(Date.now() + 60_000);
    const sold = { lineId: "1", produtoId: "Anel", quantidade: -1, estoqueId: window };
    moveStock(boss, { origem: "VENDA", origemId: `${week}` }, [sold]);
    await tellWeek(boss);
    const { body = "" } = inboxOf(boss, boss.user.id!).at(-1) ?? {};
    asked.push(...(body.match(/^.*confira se.*$/gm) ?? []));
  }
  vi.useRealTimers();
  // The same notice can be read in several weeks, hence the set. In week 5 the first watch has
  // lain there for more than 28 days, and six have been carried by then.
  expect([...new Set(asked)]).toEqual(["Assistência: confira se está lá o que foi levado (6 Relógio, por Ester)"]);
});
