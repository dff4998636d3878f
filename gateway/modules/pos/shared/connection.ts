/** Payment methods that go through a connection of the company. */
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import type { PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";
import { connectionTerms } from "../../../../src/modules/pos/shared/paymentMethods.ts";

/**
 * The method as its connection stands now: provider, environment and key are read there, since a copy would send the
 * money to another account once the connection has changed. Nothing where the connection was deleted.
 */
export function withConnection(context: Context, method: PaymentMethodJson): PaymentMethodJson | undefined {
  const { integration } = method;
  if (!integration?.id) return method;
  const connection = context.records(IntegrationSchema).find(integration.id);
  return connection && { ...method, integration: { ...integration, ...connectionTerms(connection) } };
}

export function demandConnection(context: Context, method: PaymentMethodJson): PaymentMethodJson {
  const connected = withConnection(context, method);
  if (connected) return connected;
  throw new Refusal(
    409,
    "CONEXAO_EXCLUIDA",
    `A conexão da forma de pagamento "${method.nome}" foi excluída. Escolha outra no cadastro dela.`,
  );
}
