/** Customers write to the company, and get answers. */
import type { CaseJson, ListCaseResponseJson } from "#schema/supportcenter/case/case_pb.js";
import { receive } from "../modules/supportcenter/inbound.ts";
import { NotNow, step } from "./story.ts";
import { lines, lineOf, talks, texts, type Way } from "./talk.ts";
import { customers, perTown, type Customer, type Town } from "./town.ts";

const names = Object.keys(customers) as Customer[];
const howTexts = { zap: "by WhatsApp", mail: "by mail" };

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
    for (let times = isBroughtTwice ? 2 : 1; times; times--) receive(lineOf(town), inbound);
    const talk = talks(town).get(customer) ?? { words: [] };
    talks(town).set(customer, { words: [...talk.words, `${way}: ${content}`], waits: way });
    await Promise.resolve();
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

export const answerCustomer = step<{ customer: Customer }>({
  weight: 5,
  draw: (choice, town) => ({ customer: choice.one(names.filter((name) => talks(town).get(name)?.waits)) }),
  says: ({ customer }) => `Ana answers ${customer}, who has written last.`,
  take: async ({ customer }, town) => {
    const waiting = (await casesOf(town, customer)).filter(({ waitingSince }) => waitingSince);
    const talk = talks(town).get(customer)!;
    // He may have written in two ways: each has its answer.
    for (const { id, channelOrigin } of waiting.length ? waiting : [{}]) {
      if (!id) throw new Error(`Nobody sees that ${customer} waits for an answer.`);
      const content = `Resposta ${++texts(town).count}`;
      await town.call("Ana", "POST", `/supportcenter/cases/${id}/messages`, { content });
      const way = waiting.length === 1 ? talk.waits! : channelOrigin === "CHANNEL_EMAIL" ? "mail" : "zap";
      talk.words.push(`${way}: ${content}`);
    }
    talk.waits = undefined;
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
