/** Customers write to the company, and get answers. */
import type { ListInboxResponseJson } from "#schema/notification/notification_pb.js";
import type { CaseJson, ListCaseResponseJson } from "#schema/supportcenter/case/case_pb.js";
import type { DepartmentJson } from "#schema/supportcenter/department/department_pb.js";
import type { OperatorJson } from "#schema/supportcenter/operator/operator_pb.js";
import { receive } from "../modules/supportcenter/inbound.ts";
import { NotNow, step } from "./story.ts";
import { away, colleagues, lines, lineOf, onDuty, operatorOf, talks, TEAM, texts, type Way } from "./talk.ts";
import { customers, perTown, type Colleague, type Customer, type Town } from "./town.ts";

const names = Object.keys(customers) as Customer[];
const howTexts = { zap: "by WhatsApp", mail: "by mail" };

/** Whether somebody on duty was told since then who waits, or what he has written: of many who wait, only the last one's words are told. */
async function isHeard(town: Town, words: readonly string[], since: number): Promise<boolean> {
  for (const name of onDuty(town)) {
    const { notifications = [] } = await town.call<ListInboxResponseJson>(name, "POST", "/notifications/inbox", {
      pageSize: 100,
    });
    const isAbout = ({ title = "", body = "", createdAt = "" }) =>
      Date.parse(createdAt) >= since && words.some((word) => `${title} ${body}`.includes(word));
    if (notifications.some(isAbout)) return true;
  }
  return false;
}

/** The network may bring his words twice. */
export const writeToCompany = step<{ customer: Customer; way: Way; isBroughtTwice: boolean }>({
  hasHappened: true,
  weight: 4,
  draw: (choice) => ({
    customer: choice.one(names),
    way: choice.one(["zap", "mail"]),
    isBroughtTwice: choice.one([false, true]),
  }),
  says: ({ customer, way, isBroughtTwice }) =>
    `${customer} writes to the company ${howTexts[way]}${isBroughtTwice ? ", and the network brings it twice" : ""}.`,
  take: async ({ customer, way, isBroughtTwice }, town) => {
    const externalId = `x${++texts(town).count}`;
    const content = `Pergunta ${texts(town).count}`;
    const inbound = { channelId: way, address: lines[way].addressOf(customer), name: customer, content, externalId };
    const since = Date.now();
    for (let times = isBroughtTwice ? 2 : 1; times; times--) receive(lineOf(town), inbound);
    const talk = talks(town).get(customer) ?? { words: [] };
    talks(town).set(customer, { words: [...talk.words, `${way}: ${content}`], waits: way });
    if (talk.waits) return;
    // Nobody looks at the console, so that somebody has to be told.
    await town.wait(1);
    if (!(await isHeard(town, [customer, content], since)))
      throw new Error(`Nobody on duty hears that ${customer} waits.`);
  },
});

/** All open conversations, as the office sees them. */
const casesOf = async (town: Town, customer: Customer): Promise<CaseJson[]> => {
  const { caseList = [] } = await town.call<ListCaseResponseJson>("Ana", "POST", "/supportcenter/cases/list", {
    queue: "all",
    filter: { limit: 100 },
  });
  return caseList.filter(({ visitorName }) => visitorName === customer);
};

export const answerCustomer = step<{ customer: Customer; by: Colleague }>({
  weight: 5,
  draw: (choice, town) => ({
    customer: choice.one(names.filter((name) => talks(town).get(name)?.waits)),
    by: choice.one(onDuty(town)),
  }),
  says: ({ customer, by }) => `${by} answers ${customer}, who has written last.`,
  take: async ({ customer, by }, town) => {
    const waiting = (await casesOf(town, customer)).filter(({ waitingSince }) => waitingSince);
    const talk = talks(town).get(customer)!;
    // He may have written in two ways: each has its answer.
    for (const { id, channelOrigin } of waiting.length ? waiting : [{}]) {
      if (!id) throw new Error(`Nobody sees that ${customer} waits for an answer.`);
      const content = `Resposta ${++texts(town).count}`;
      await town.call(by, "POST", `/supportcenter/cases/${id}/messages`, { content });
      const way = waiting.length === 1 ? talk.waits! : channelOrigin === "CHANNEL_EMAIL" ? "mail" : "zap";
      talk.words.push(`${way}: ${content}`);
    }
    talk.waits = undefined;
  },
});

/** From now on others take what customers write. Some of them may be on leave. */
export const changeTeam = step<{ team: Colleague[] }>({
  weight: 1,
  draw: (choice, town) => {
    choice.one([...talks(town).keys()]);
    return { team: choice.one([["Bruna"], ["Lia"], ["Bruna", "Lia"], colleagues]) };
  },
  says: ({ team }) => `From now on ${team.join(" and ")} take what customers write.`,
  take: async ({ team }, town) => {
    const path = `/supportcenter/departments/${TEAM}`;
    const { department } = await town.call<{ department: DepartmentJson }>("Ana", "GET", path);
    await town.call("Ana", "PUT", path, { department: { ...department, operatorIds: team.map(operatorOf) } });
  },
});

/** A seller answers nobody for some time; or she is back. */
export const takeLeave = step<{ colleague: Colleague }>({
  weight: 2,
  draw: (choice, town) => {
    choice.one([...talks(town).keys()]);
    return { colleague: choice.one(["Bruna", "Lia"]) };
  },
  says: ({ colleague }, town) =>
    away(town).has(colleague) ? `${colleague} is back, and answers customers again.` : `${colleague} goes on leave.`,
  take: async ({ colleague }, town) => {
    const active = away(town).has(colleague);
    const path = `/supportcenter/operators/${operatorOf(colleague)}`;
    const { operator } = await town.call<{ operator: OperatorJson }>("Ana", "GET", path);
    await town.call("Ana", "PUT", path, { operator: { ...operator, active } });
    if (active) away(town).delete(colleague);
    else away(town).add(colleague);
  },
});

const joined = perTown(() => new Map<Customer, string>());

/** Both ways belong to one person after all; or they did not. */
export const joinContacts = step<{ customer: Customer }>({
  weight: 1,
  draw: (choice, town) => ({ customer: choice.one([...talks(town).keys()]) }),
  says: ({ customer }, town) =>
    joined(town).has(customer)
      ? `Ana parts the two contacts of ${customer} again.`
      : `Ana makes one contact of the two ways in which ${customer} writes.`,
  take: async ({ customer }, town) => {
    const known = joined(town).get(customer);
    if (known) {
      await town.call("Ana", "POST", `/supportcenter/visitor-merges/${known}/revert`);
      return void joined(town).delete(customer);
    }
    const ids = [...new Set((await casesOf(town, customer)).map(({ visitorId }) => visitorId))];
    if (ids.length < 2) throw new NotNow();
    const merge = { targetId: ids[0], sourceId: ids[1] };
    const { auditId } = await town.call<{ auditId: string }>("Ana", "POST", "/supportcenter/visitor-merges", merge);
    joined(town).set(customer, auditId);
  },
});
