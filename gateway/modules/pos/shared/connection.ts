/** Payment methods that use one of the company's integrations. */
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import type { PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";
import { isActiveStatus } from "../../../../src/modules/integrations/shared/integrationEnums.ts";
import { connectionTerms } from "../../../../src/modules/pos/shared/paymentMethods.ts";

/**
 * The method with its integration's current provider, environment and key. These are never copied, since later payments could go to a wrong
 * account. Nothing if the integration was deleted or switched off.
 */
export function withConnection(context: Context, method: PaymentMethodJson): PaymentMethodJson | undefined {
  const { integration } = method;
  if (!integration?.id) return method;
  const connection = context.records(IntegrationSchema).find(integration.id);
  if (!connection || !isActiveStatus(connection.activationStatus)) return undefined;
  return { ...method, integration: { ...integration, ...connectionTerms(connection) } };
}

export function demandConnection(context: Context, method: PaymentMethodJson): PaymentMethodJson {
  const connected = withConnection(context, method);
  if (connected) return connected;
  const isThere = context.records(IntegrationSchema).find(method.integration?.id ?? "");
  throw new Refusal(
    409,
    isThere ? "CONEXAO_DESLIGADA" : "CONEXAO_EXCLUIDA",
    isThere
      ? `A conexão da forma de pagamento "${method.nome}" está desligada. Ligue-a em Integrações, ou escolha outra no cadastro dela.`
      : `A conexão da forma de pagamento "${method.nome}" foi excluída. Escolha outra no cadastro dela.`,
  );
}
