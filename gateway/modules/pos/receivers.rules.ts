/**
 * Whoever keeps the fees of cards and boletos could also have the customers' money paid to himself, and put the old key back an hour later.
 * So who looks after users is called when a key, an agreement or an account changes.
 */
import { CarteiraSchema, type CarteiraJson } from "#schema/carteira/carteira_pb.js";
import { PaymentMethodSchema, type PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import { asUser } from "../../core/context.ts";
import { countOfDay } from "../../core/dayNotices.ts";
import { unpunctuated } from "../../core/filter.ts";
import { defineEvent } from "../../core/notifications.ts";
import { followRecords } from "../../core/records.ts";

const permission = "sistema.usuario.altera";
const event = defineEvent({
  key: "financeiro.recebimento.destino",
  name: "Para onde vai o dinheiro dos clientes",
  description: "Alguém mudou a chave Pix, o convênio ou a conta em que a empresa recebe",
  group: "financeiro",
  permission,
});

/** Who gets the money that is paid in this way. */
const receiversOf = (record: object): (string | undefined)[] => {
  const { integration: { gatewayPix, publicKey, convenioCobranca } = {} } = record as PaymentMethodJson;
  const { banco, agencia, conta, contaDigito, convenio } = record as CarteiraJson;
  const account = [banco, agencia, conta, contaDigito].filter(Boolean).join(" ");
  return [gatewayPix?.chavePix, gatewayPix?.pspUrlProducao, publicKey, convenioCobranca, account, convenio];
};

followRecords((store, desc, { org, id, author, before = {} }) => {
  const isWay = [PaymentMethodSchema, CarteiraSchema].some(({ typeName }) => typeName === desc.typeName);
  const context = isWay ? asUser(store, org, author.id) : undefined;
  const entry = store.get(desc.typeName, org, id);
  if (!context || !entry || entry.deletedAt || context.can(permission)) return;
  const earlier = receiversOf(before);
  const others = [...store.select(desc, org, {})].filter((one) => one.id !== id);
  // A further way to pay names the company, or the key of the others.
  const own = unpunctuated([context.orgs.find(org)?.cpfCnpj, ...others.flatMap(receiversOf)].join(" "));
  const names = receiversOf(entry.data).flatMap((now, place) => {
    const was = earlier[place];
    return now && now !== was && !own.includes(unpunctuated(now))
      ? [`${entry.data.nome} (${now}${was ? `, antes ${was}` : ""})`]
      : [];
  });
  if (!names.length) return;
  const titleOf = () => `${context.user.name} mudou para onde vai o dinheiro dos clientes`;
  countOfDay(context, event, { about: "", names, titleOf, leastOfWeek: 1 });
});
