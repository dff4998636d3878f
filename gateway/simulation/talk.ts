/** What customers and the company have written to each other, for steps and sentences. */
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { DepartmentSchema } from "#schema/supportcenter/department/department_pb.js";
import { OperatorSchema } from "#schema/supportcenter/operator/operator_pb.js";
import { Context } from "../core/context.ts";
import { ORG, perTown, staff, type Colleague, type Customer, type Town } from "./town.ts";

/** How customers write, and from where. */
export const lines = {
  zap: {
    type: "CHANNEL_WHATSAPP",
    addressOf: (name: Customer) => `319911100${{ Rita: 11, Joana: 12, Otto: 13 }[name]}`,
  },
  mail: { type: "CHANNEL_EMAIL", addressOf: (name: Customer) => `${name.toLowerCase()}@cliente.example` },
} as const;
export type Way = keyof typeof lines;

interface Talk {
  /** What he has written and read, each with its way. */
  words: string[];
  /** How he has written last, if nobody has answered that. */
  waits?: Way;
}
export const talks = perTown(() => new Map<Customer, Talk>());
/** How many texts there were, so that each one is another. */
export const texts = perTown(() => ({ count: 0 }));

export const colleagues = Object.keys(staff) as Colleague[];
export const operatorOf = (colleague: Colleague): string => `op-${staff[colleague].id}`;
/** The team that takes what customers write. */
export const TEAM = "desk";
/** Who is on leave, and answers nobody. */
export const away = perTown(() => new Set<Colleague>());
export const onDuty = (town: Town): Colleague[] => colleagues.filter((name) => !away(town).has(name));

const openLines = perTown(({ store }) => {
  const context = new Context(store, { orgId: ORG });
  const phone = { name: "Balcão", channel: "CHANNEL_WHATSAPP", status: "INTEGRATION_STATUS_CONNECTED" } as const;
  context.records(IntegrationSchema).create(phone, "phone");
  for (const name of colleagues)
    context.records(OperatorSchema).create({ userId: staff[name].id, name }, operatorOf(name));
  context.records(DepartmentSchema).create({ name: "Balcão", operatorIds: colleagues.map(operatorOf) }, TEAM);
  const channels = context.records(SupportChannelSchema);
  for (const [id, { type }] of Object.entries(lines))
    channels.create({ name: id, type, departmentId: TEAM, ...(id === "zap" && { integrationId: "phone" }) }, id);
  return { isOpen: true };
});
/** Where messages arrive. */
export function lineOf(town: Town): Context {
  openLines(town);
  return new Context(town.store, { orgId: ORG });
}
