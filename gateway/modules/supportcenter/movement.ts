/** "Movimento" (simulated activity): customers write by themselves, and colleagues accept or decline cases that ring for them. */
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { Context } from "../../core/context.ts";
import { makeDice, type Dice } from "../../core/samples/dice.ts";
import { casesOf, isActive } from "./cases.ts";
import { addressOn, playedCustomers } from "./customers.ts";
import { receive } from "./inbound.ts";
import { consoles } from "./presence.ts";
import { activeOperators, take } from "./routing.ts";
import { answerCustomer } from "./sending.ts";
import { whileRunning } from "../../core/starting.ts";

/**
 * Milliseconds between two simulated messages. A pace that is not listed here, such as an empty
 * one, means standstill.
 */
const paces: Record<string, number> = { calm: 60_000, busy: 333 };

const sentences = [
  "Bom dia! Vocês têm queijo canastra curado?",
  "Meu pedido já saiu para entrega?",
  "Qual o preço do café em grãos?",
  "Aceita Pix?",
  "Preciso da nota fiscal da compra de ontem",
  "Vocês entregam no centro?",
  "Obrigado!",
  "Posso trocar a cesta por outra?",
  "Que horas vocês fecham hoje?",
  "Quero fazer uma encomenda para sábado",
  "Faz desconto para 10 unidades?",
  "Ok, combinado",
  "O boleto venceu, como faço?",
  "Tem doce de leite?",
];

const answers = [
  "Olá! Já verifico para você.",
  "Bom dia! Temos sim.",
  "Oi! Um instante, por favor.",
  "Claro, pode deixar.",
];

/** Now and then a simulated colleague takes a waiting case. */
function takeOne(context: Context, dice: Dice): void {
  // Only colleagues without an open console answer by themselves, so nobody at a screen finds a
  // case taken in his name.
  const away = activeOperators(context).filter(({ userId = "" }) => !consoles.isOpen(context.orgId, userId));
  const [waiting] = casesOf(context).list({
    match: {
      status: "CASE_STATUS_WAITING",
      operatorId: "",
      ringOperatorId: "",
      mergedIntoCaseId: "",
      triageMode: false,
    },
    limit: 1,
  });
  if (!away.length || !waiting) return;
  const user = context.users.find(dice.pick(away).userId!);
  if (!user) return;
  // The timer's context has no user. This one carries the colleague, so that taking and answering
  // happen as him.
  const colleague = new Context(context.store, { orgId: context.orgId, user });
  answerCustomer(colleague, take(colleague, waiting, { id: user.id!, name: user.name! }), {
    content: dice.pick(answers),
  });
}

const running = whileRunning(new Map<string, { pace: string; timer: NodeJS.Timeout }>());

export const movement = ({ orgId }: Context): string => running.get(orgId)?.pace ?? "";

export function setMovement({ store, orgId }: Context, pace: string): void {
  // The old timer goes before the new pace is looked up: changing pace never leaves two timers,
  // and an unknown pace simply stops.
  clearInterval(running.get(orgId)?.timer);
  running.delete(orgId);
  const wait = paces[pace];
  if (!wait) return;
  const dice = makeDice(`${orgId} ${Date.now()}`);
  const write = () => {
    if (!store.isOpen) return setMovement({ store, orgId } as Context, "");
    const context = new Context(store, { orgId });
    // Read again at every tick, so a channel that is switched on or off counts from the next one.
    // Without a suitable channel the timer idles on.
    const channels = context
      .records(SupportChannelSchema)
      .list()
      .filter((channel) => isActive(channel) && !["CHANNEL_WEB", "CHANNEL_PHONE"].includes(channel.type!));
    if (!channels.length) return;
    const [customer, channel] = [dice.pick(playedCustomers), dice.pick(channels)];
    try {
      // On average every 200 seconds when calm (60 / 0.3), and about every 1.1 seconds when busy.
      if (dice.chance(0.3)) takeOne(context, dice);
      receive(context, {
        channelId: channel.id!,
        address: addressOn(customer, channel.type!),
        name: customer.name,
        content: dice.pick(sentences),
      });
    } catch (error) {
      // An error that escaped from a timer callback would end the whole Node process.
      console.error(error);
    }
  };
  const timer = setInterval(write, wait);
  // The timer alone does not keep the process alive.
  timer.unref();
  running.set(orgId, { pace, timer });
  // The first message comes at once. The timer is registered before, so that a stop from within
  // write finds it and clears it.
  write();
}
