/*
 * Serves the page of the simulated telephone and the POST routes that its script calls to list
 * companies, answer an offer, pick up, hang up and ring a company. The routes are public, so
 * `played` first compares the page's pass, and each handler that changes a call finds the company
 * itself, by line or by the chosen id. The work then runs in that company's own context through
 * the functions of calls.ts.
 */
import { OrgSchema, type OrgJson } from "#schema/org/org_pb.js";
import { phoneDigits } from "../../../../src/modules/messages/shared/addresses.ts";
import { Context } from "../../../core/context.ts";
import { forbidden, invalid } from "../../../core/errors.ts";
import { clientSettings, definePage } from "../../../core/pages.ts";
import type { Json, JsonObject } from "../../../core/protoJson.ts";
import { path } from "../../../core/rules.ts";
import { openCaseOf } from "../cases.ts";
import { callerOf } from "../contacts.ts";
import { playedCustomers } from "../customers.ts";
import { tellOperator } from "../events.ts";
import { newCase } from "../inbound.ts";
import { accept, callOnLine, endCall, newLine, receiveCall, statusAtEnd } from "./calls.ts";
import { phoneChannel } from "./calls.rules.ts";
import { PASS, takeAnswer, TELEPHONE_PATH } from "./telephone.ts";
import { telephonePage } from "./telephonePage.ts";

definePage(TELEPHONE_PATH, (_, { headers }) => {
  // Proxies usually add one of these headers. Such requests are refused because the page's script
  // contains PASS.
  if (headers.forwarded || headers["x-forwarded-for"] || headers.via)
    throw forbidden("O telefone de demonstração só aparece na própria máquina.");
  return telephonePage;
});
clientSettings.telephoneUrl = TELEPHONE_PATH;

/**
 * Builds one context for each live organization and keeps those in which `phoneChannel` finds a
 * channel.
 */
const companies = ({ store }: Context): Context[] =>
  (store.live(OrgSchema.typeName, "") as OrgJson[])
    .map(({ id = "" }) => new Context(store, { orgId: id }))
    .filter((context) => phoneChannel(context));

const played = (name: string, run: (body: JsonObject, context: Context) => Json): void =>
  path(
    "POST",
    `/played-telephone/${name}`,
    (body, context) => {
      // PASS changes at each start, so a page loaded before a restart is refused here until it is
      // reloaded.
      if (body.pass !== PASS) throw forbidden("Abra a página do telefone de novo.");
      return run(body, context);
    },
    { public: true },
  );

played("list", (_, context) => ({
  companies: companies(context).map((own) => ({
    id: own.orgId,
    name: own.orgs.find(own.orgId)?.name ?? "",
    line: phoneChannel(own)?.name ?? "",
  })),
  people: playedCustomers.map(({ name, phone }) => ({ name, phone })),
}));

played("answer", ({ line = "", sdp = "" }) => ({ taken: takeAnswer(String(line), String(sdp)) }));

/** Finds the call of a telephone line in any company. */
function onLine(context: Context, line: Json | undefined) {
  for (const own of companies(context)) {
    const call = callOnLine(own, String(line));
    if (call) return { own, call };
  }
  return undefined;
}

played("pick-up", ({ line }, context) => {
  const found = onLine(context, line);
  // An unknown line gives `{ over: true }`, which sends the page back to idle. A second pick-up
  // gives `{ over: false }` and neither accepts nor tells the operator again.
  if (!found || found.call.isAccepted) return { over: !found };
  const { own, call } = found;
  own.transaction(() => {
    accept(own, call);
    tellOperator(own, call.operatorId, "call_accepted", { call_id: call.id, case_id: call.caseId });
  });
  return {};
});

played("hang-up", ({ line, status = "" }, context) => {
  const found = onLine(context, line);
  if (!found) return {};
  const { own, call } = found;
  // Only a call that the operator made and nobody picked up can be refused: "busy" gives BUSY, any
  // other status DECLINED. Otherwise `statusAtEnd` decides.
  const refusal =
    call.startedBy === "operator" && !call.isAccepted ? (status === "busy" ? "BUSY" : "DECLINED") : undefined;
  endCall(own, call, refusal ?? statusAtEnd(call));
  return {};
});

played("call", ({ org, number = "" }, context) => {
  const own = companies(context).find(({ orgId }) => orgId === org);
  const digits = phoneDigits(String(number));
  if (!own) throw invalid("Esta empresa não tem linha telefônica.", "org");
  if (digits.length < 8) throw invalid("Escolha de que número você liga.", "number");
  const line = newLine();
  return own.transaction(() => {
    const name = playedCustomers.find(({ phone }) => phoneDigits(phone) === digits)?.name;
    const visitor = callerOf(own, digits, name);
    // The page shows an empty line as nobody being able to answer. Returning here keeps a blocked
    // caller from getting a case.
    if (visitor.blocked) return { line: "" };
    const known = openCaseOf(own, { visitorId: visitor.id });
    const call = receiveCall(own, known ?? newCase(own, visitor, phoneChannel(own)), {
      kind: "phone",
      number: digits,
      line,
    });
    return { line: call ? line : "" };
  });
});
