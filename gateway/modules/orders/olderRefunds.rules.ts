/**
 * Money that leaves the drawer after a sale has ended is a refund, whether the payment is taken back, the sale is sold anew for less
 * or the goods return: all of them ask for the release that the settings name. New companies begin with it; those that are older
 * and have never decided get it once, and whoever releases refunds is told.
 */
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import { Context } from "../../core/context.ts";
import { defineEvent, members, notify } from "../../core/notifications.ts";
import { atStart } from "../../core/starting.ts";

const DONE = "gateway.RefundsReleased";

const begun = defineEvent({
  key: "vendas.estorno.liberacao",
  name: "Estornos passam a pedir liberação",
  description: "Devolver dinheiro de uma venda passou a precisar da sua liberação",
  group: "vendas",
  permission: "vendas.pedido.estorno",
});

const asks = ({ vendas }: ConfigJson) => Boolean(vendas?.estornoPagamentoExigeLiberacao);

export function askForRefunds(context: Context): void {
  const configs = context.records(ConfigSchema);
  const config = configs.find(context.orgId);
  if (!config || asks(config) || configs.versions(context.orgId).some(({ data }) => asks(data as ConfigJson))) return;
  configs.update(context.orgId, { ...config, vendas: { ...config.vendas, estornoPagamentoExigeLiberacao: true } });
  const notice = {
    event: begun,
    title: "Devolver dinheiro agora pede liberação",
    body: "Quem estorna um pagamento ou devolve em dinheiro passa a pedir a sua liberação. Para mudar, abra Configurações, Vendas.",
    actionUrl: "/configuracoes",
  };
  notify(
    context,
    notice,
    members(context).map(({ id }) => id!),
  );
}

atStart((store) => {
  if (store.readOnly || store.get(DONE, "", "done")) return;
  store.transaction(() => {
    for (const { id: orgId = "" } of new Context(store).orgs.list()) askForRefunds(new Context(store, { orgId }));
    store.put(DONE, "", { id: "done", data: {} });
  });
});
