/** "Movimento": played customers write by themselves, and played colleagues take or decline what rings for them. */
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { Context } from "../../core/context.ts";
import { makeDice } from "../../core/samples/dice.ts";
import { isActive } from "./cases.ts";
import { addressOn, playedCustomers } from "./customers.ts";
import { receive } from "./inbound.ts";

const paces: Record<string, number> = { calm: 60_000, busy: 333 };

const sentences = [
  "Bom dia! Vocês têm queijo canastra curado?", "Meu pedido já saiu para entrega?", "Qual o preço do café em grãos?", "Aceita Pix?",
  "Preciso da nota fiscal da compra de ontem", "Vocês entregam no centro?", "Obrigado!", "Posso trocar a cesta por outra?", "Que horas vocês fecham hoje?",
  "Quero fazer uma encomenda para sábado", "Faz desconto para 10 unidades?", "Ok, combinado", "O boleto venceu, como faço?", "Tem doce de leite?",
];

const running = new Map<string, { pace: string; timer: NodeJS.Timeout }>();

export const movement = ({ orgId }: Context): string => running.get(orgId)?.pace ?? "";

export function setMovement({ store, orgId }: Context, pace: string): void {
  clearInterval(running.get(orgId)?.timer);
  running.delete(orgId);
  const wait = paces[pace];
  if (!wait) return;
  const dice = makeDice(`${orgId} ${Date.now()}`);
  const write = () => {
    if (!store.isOpen) return setMovement({ store, orgId } as Context, "");
    const context = new Context(store, { orgId });
    const channels = context.records(SupportChannelSchema).list().filter((channel) => isActive(channel) && !["CHANNEL_WEB", "CHANNEL_PHONE"].includes(channel.type!));
    if (!channels.length) return;
    const [customer, channel] = [dice.pick(playedCustomers), dice.pick(channels)];
    try {
      receive(context, { channelId: channel.id!, address: addressOn(customer, channel.type!), name: customer.name, content: dice.pick(sentences) });
    } catch (error) {
      console.error(error);
    }
  };
  const timer = setInterval(write, wait);
  timer.unref();
  running.set(orgId, { pace, timer });
  write();
}
