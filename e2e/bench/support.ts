// How quick the support center is after a year of a team of eight: 60,000 cases, and one of 3,000 messages among them.
import type { DescMessage } from "@bufbuild/protobuf";
import {
  CaseInteractionSchema,
  CaseSchema,
  type CaseInteractionJson,
  type CaseJson,
} from "#schema/supportcenter/case/case_pb.js";
import { VisitorSchema, type VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import { messageId } from "../../gateway/modules/supportcenter/shared/messageId.ts";

export const CASES = 60_000;
/** Numbers above those of the sample data. */
const FIRST = 1000;
/**
 * The ordinary cases take the numbers 1001 to 61000, so this one gets 61001, the next free one.
 * Its id is outside the `bench-case-` pattern, and the measurements below address it directly.
 */
export const LONG = { id: "long-case", number: FIRST + CASES + 1, messages: 3000 };
const VISITORS = 20_000;
const MESSAGES = 5;
/**
 * 525,600 ms, or 8.76 minutes between the beginnings of two cases. The five messages of an
 * ordinary case are a minute apart, so its talk ends before the next one begins.
 */
const STEP = Math.floor((365 * 86_400_000) / CASES);

const customers = ["Rita Azevedo", "José da Conceição", "Padaria São João", "Marina Lopes", "Oficina Irmãos Lima"];
const operators = ["Bruno Cardoso", "Camila Nogueira", "Diego Farias", "Elisa Prado"].map((name, index) => ({
  id: `bench-${index}`,
  name,
}));
const departments = ["Vendas", "Financeiro", "Entregas"];
const channels = ["CHANNEL_WHATSAPP", "CHANNEL_EMAIL", "CHANNEL_INSTAGRAM", "CHANNEL_TELEGRAM"] as const;
const subjects = [
  "Vocês abrem no sábado?",
  "O boleto ainda não chegou.",
  "Quero trocar o café por outro.",
  "Qual o prazo para Diamantina?",
];

type Put = (schema: DescMessage, record: object, id: string) => void;

/**
 * Writes the messages of one case first and the case itself last, because the case repeats the
 * time, text, channel and id of its last message. `count` has to be at least 2 for
 * `firstResponseAt` to fall on a real message: index 1 is the first answer of the operator.
 */
function putTalk(put: Put, item: CaseJson, begin: number, count: number): void {
  const at = (index: number) => new Date(begin + index * 60_000).toISOString();
  let last: CaseInteractionJson = {};
  for (let index = 0; index < count; index++) {
    // The visitor speaks at even indexes and the operator at odd ones, so five messages begin and
    // end with the visitor.
    const isOurs = index % 2 === 1;
    const author = isOurs
      ? ({ authorType: "CASE_AUTHOR_TYPE_OPERATOR", authorId: item.operatorId, authorName: item.operatorName } as const)
      : ({ authorType: "CASE_AUTHOR_TYPE_VISITOR", authorId: item.visitorId, authorName: item.visitorName } as const);
    const content = isOurs
      ? `Já verifiquei: está tudo certo com o pedido ${item.number}-${index}.`
      : subjects[(Number(item.number) + index) % subjects.length]!;
    last = {
      ...author,
      caseId: item.id,
      content,
      createdAt: at(index),
      channel: item.channelOrigin,
      ...(isOurs && { channelMetadata: { delivery_status: "READ" } }),
    };
    // Made from the same millisecond as `createdAt`, so that the id and the time of a message
    // agree.
    const id = messageId(begin + index * 60_000);
    put(CaseInteractionSchema, last, id);
    // Kept for `lastMessageInteractionId` below; `put` gets the id as an argument of its own.
    last.id = id;
  }
  const isOver = item.status === "CASE_STATUS_CLOSED";
  put(
    CaseSchema,
    {
      ...item,
      createdAt: at(0),
      firstResponseAt: at(1),
      lastActivityAt: last.createdAt,
      interactionCount: count,
      lastMessagePreview: last.content,
      lastMessageChannel: last.channel,
      lastMessageInteractionId: last.id,
      ...(isOver
        ? { resolvedAt: at(count), closedAt: at(count + 1440), csatRating: Number(item.number) % 3 ? 0 : 5 }
        : { waitingSince: last.createdAt, unreadCount: 1 }),
    },
    item.id!,
  );
}

/** The newest 35 are open, as in a day's work. */
export function putCases(put: Put): void {
  // The last ordinary case, at `start + CASES * STEP`, begins exactly an hour ago, so its five
  // messages are all in the past.
  const start = Date.now() - CASES * STEP - 3_600_000;
  const visitor = (number: number): VisitorJson => ({
    name: `${customers[number % 5]!} ${number}`,
    phone: `319${String(number).padStart(8, "0")}`,
    externalId: `319${String(number).padStart(8, "0")}`,
    channel: "CHANNEL_WHATSAPP",
    status: "VISITOR_STATUS_OFFLINE",
    lastActivity: new Date(start + number * STEP).toISOString(),
  });
  for (let number = 0; number < VISITORS; number++) put(VisitorSchema, visitor(number), `bench-visitor-${number}`);
  // `more` is spread last and wins over the derived fields. Operator and channel both follow
  // `index % 4`, and department and tag both follow `index % 3`, so the pairs go together:
  // `bench-0` has only WhatsApp cases.
  const make = (index: number, more: CaseJson = {}): CaseJson => {
    const operator = operators[index % 4]!;
    // 7 and 20,000 share no factor, so 60,000 cases in a row give each visitor exactly three. The
    // search by a typed name below counts on those three.
    const who = (index * 7) % VISITORS;
    const { name, phone } = visitor(who);
    return {
      id: `bench-case-${index}`,
      number: String(FIRST + index),
      protocol: `2026${String(index).padStart(8, "0")}`,
      visitorId: `bench-visitor-${who}`,
      visitorName: name,
      visitorPhone: phone,
      operatorId: operator.id,
      operatorName: operator.name,
      participantIds: [operator.id],
      departmentId: departments[index % 3]!.toLowerCase(),
      departmentName: departments[index % 3],
      channelOrigin: channels[index % 4],
      tags: [["entrega", "troca", "boleto"][index % 3]!],
      status: index > CASES - 35 ? "CASE_STATUS_IN_SERVICE" : "CASE_STATUS_CLOSED",
      ...more,
    };
  };
  for (let index = 1; index <= CASES; index++) putTalk(put, make(index), start + index * STEP, MESSAGES);
  // Index 0 is left out of the loop above, so its protocol is free for the long case. The messages
  // begin 3,000 minutes ago, and the last one is a minute old.
  putTalk(
    put,
    make(0, {
      id: LONG.id,
      number: String(LONG.number),
      title: "Fornecedor de sempre",
      status: "CASE_STATUS_IN_SERVICE",
    }),
    Date.now() - LONG.messages * 60_000,
    LONG.messages,
  );
}

type Call = <T>(verb: string, path: string, body: object) => Promise<T>;
type Time = (work: (round: number) => Promise<unknown>) => Promise<string[]>;

/**
 * Gives one row for each measurement: a label, the times and the limit as text. The awaits inside
 * the array run in order, so the note is written into the long case only after its pages have been
 * read.
 */
export async function supportLines(call: Call, time: Time): Promise<string[][]> {
  // Throws when the count is off, since a quick answer with the wrong cases would pass for a good
  // time. A missing `caseList` counts as empty.
  const cases = async (request: object, expected: number) => {
    const { caseList = [] } = await call<{ caseList?: CaseJson[] }>("POST", "/supportcenter/cases/list", request);
    if (caseList.length !== expected)
      throw new Error(`${JSON.stringify(request)} found ${caseList.length}, not ${expected}.`);
    return caseList;
  };
  const [from, to] = [365 * 86_400_000, 0].map((ago) => new Date(Date.now() - ago).toISOString());
  const page = (beforeId = "") =>
    call<{ interactions: CaseInteractionJson[] }>("POST", `/supportcenter/cases/${LONG.id}/messages/list`, {
      beforeId,
    });
  // Shared by the rounds of the paging measurement: each asks for what comes before the first
  // message of the previous page. The rounds have to run one after another, and an empty page
  // would make `interactions[0]!.id` throw.
  let oldest = "";
  return [
    [
      "first 50 cases of the console",
      ...(await time(() => cases({ queue: "all", filter: { limit: 50 } }, 50))),
      "100 ms",
    ],
    [
      "cases by who waits longest",
      ...(await time(() =>
        cases({ queue: "inbox", filter: { limit: 5, orderBy: [{ fieldName: "waitingSince", direction: "ASC" }] } }, 5),
      )),
      "100 ms",
    ],
    [
      "a case by its number",
      ...(await time((round) => cases({ queue: "all", filter: { main: String(48_213 + round), limit: 1 } }, 1))),
      "50 ms",
    ],
    [
      "cases by a typed name",
      ...(await time((round) =>
        cases({ queue: "all", filter: { main: `Marina Lopes ${303 + round * 5}`, limit: 3 } }, 3),
      )),
      "200 ms",
    ],
    [
      `next page of a conversation of ${LONG.messages.toLocaleString("en")} messages`,
      ...(await time(async () => (oldest = (await page(oldest)).interactions[0]!.id!))),
      "50 ms",
    ],
    [
      "an answer in it",
      ...(await time((round) => call("POST", `/supportcenter/cases/${LONG.id}/notes`, { content: `Nota ${round}` }))),
      "50 ms",
    ],
    [
      "a year's figures",
      ...(await time(() => call("POST", "/supportcenter/cases/dashboard", { from, to }))),
      "1000 ms",
    ],
  ];
}
