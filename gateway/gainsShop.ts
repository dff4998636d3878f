/** For tests: a shop whose colleagues gain by what can't be forbidden, since honest ones do it each day, and whose owner is told of it. */
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { memberOf } from "./core/access/companies.ts";
import type { Context } from "./core/context.ts";
import { inboxOf } from "./core/notifications.ts";
import type { JsonObject } from "./core/protoJson.ts";
import { makeWholeCompanies } from "./core/testCompanies.ts";
import type { Note } from "./core/weekWord.ts";

export async function openShop() {
  const shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  const boss = shop.as("loja.admin");
  boss.records(ProdutoSchema).create({ nome: "Moedor", un: "UN", valorUnitario: 689, situacao: "ATIVO" }, "grinder");
  boss
    .records(PaymentMethodSchema)
    .create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO", disponivelVenda: true }, "cash");

  const post = <T>(context: Context, path: string, body: object, verb = "POST") =>
    shop.call<T>(context, verb, path, body);
  return {
    shop,
    boss,
    post,
    hire(name: string, group: "sales" | "cashier" = "sales"): Context {
      const id = name.toLowerCase();
      const user = { name, email: `${id}@x.example`, username: id, defaultOrgId: "loja" };
      shop.system.users.create({ ...user, orgs: { loja: memberOf("loja", group) } }, id);
      return shop.as(id);
    },
    /** Lets salesmen do more, until the answered function is called. */
    allow(...rights: string[]): () => void {
      const groups = boss.records(UserGroupSchema);
      const sales = groups.get("sales");
      const more = Object.fromEntries(rights.map((right) => [right, {}]));
      groups.update("sales", { ...sales, permissions: { ...sales.permissions, ...more } });
      return () => void groups.update("sales", sales);
    },
    /** Keeps what a line of the word of the week has told. */
    note: ((kind, id, data) => boss.store.put(kind, "loja", { id, data: data as JsonObject })) as Note,
    toldOf: (name: string, reader = "loja.admin") =>
      inboxOf(boss, reader).flatMap(({ title = "" }) => (title.includes(name) ? [title] : [])),
    async sell(by: Context, pedido: PedidoJson = {}, formaPagamentoId = "cash", receiver = by): Promise<string> {
      const produtos = [{ produtoId: "grinder", quantidade: 1 }];
      const sale = await post<{ pedido: PedidoJson }>(by, "/pedidos", { pedido: { tipo: "ped", produtos, ...pedido } });
      const payments = [{ formaPagamentoId, valorPago: sale.pedido.valorTotal }];
      await post(receiver, `/pedidos/${sale.pedido.id}/payments`, { payments });
      return sale.pedido.id!;
    },
  };
}
