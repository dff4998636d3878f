import { expect, it } from "vitest";
import type { ApprovalJson } from "#schema/approval/approval_pb.js";
import { headlineOf, mayDecide, percentageOf, routeOf, situationOf, validityOf } from "./requests";

const now = Date.parse("2024-05-31T15:00:00-03:00");
const before = "2024-05-31T14:59:00-03:00";
const after = "2024-05-31T15:01:01-03:00";
const decision = { approverName: "Helena", decidedAt: before, decisionChannel: "DECISION_CHANNEL_SYSTEM" } as const;

it.each<[ApprovalJson, string | undefined, string, string | undefined]>([
  [
    { status: "STATUS_PENDING", expiresAt: after },
    "pending",
    "Aguardando decisão: Nenhum usuário decidiu ainda",
    "Vence em 31/05/2024 15:01 (1 min 01 s)",
  ],
  [{ expiresAt: before }, "expired", "Solicitação vencida: O prazo passou sem decisão", "Venceu em 31/05/2024 14:59"],
  [
    { status: "STATUS_GRANTED", expiresAt: after, ...decision },
    "granted",
    "Liberação concedida: Helena · 31/05/2024 14:59 · pelo sistema",
    "Vale até 31/05/2024 15:01",
  ],
  [{ status: "STATUS_GRANTED", expiresAt: before }, "granted", "Liberação concedida: ", "Valeu até 31/05/2024 14:59"],
  [{ status: "STATUS_REFUSED", approverName: "Helena" }, "refused", "Liberação recusada: Helena", undefined],
  [{ status: "STATUS_NEW" as never }, undefined, "Aguardando decisão: Nenhum usuário decidiu ainda", undefined],
])("%j is %s", (request, situation, headline, validity) => {
  expect(situationOf(request, now)).toBe(situation);
  const { title, text } = headlineOf(request, now);
  expect(`${title}: ${text}`).toBe(headline);
  const line = validityOf(request, now);
  expect(line && `${line.label} ${line.date}${line.left ? ` (${line.left})` : ""}`).toBe(validity);
  expect(mayDecide({ ...request, id: "1", mayDecide: true }, now)).toBe(situation === "pending");
});

it("measures the percentage asked against the limit", () => {
  expect(percentageOf({ scope: { percentual: 15, limite: 10 } })).toEqual({
    asked: "15%",
    limit: "10%",
    excess: "Excede o limite em 5 p.p.",
    allowedShare: 10 / 15,
    excessShare: 5 / 15,
  });
  expect(percentageOf({ scope: { percentual: 7.555, limite: 10 } })).toMatchObject({
    asked: "7,56%",
    excess: "",
    excessShare: 0,
  });
  expect(percentageOf({ scope: { percentual: 15, limite: 0 } })).toBeUndefined();
});

it.each([
  ["/pedidos/12", "/pedidos/12"],
  ["//mal.example", undefined],
  ["/\\mal.example", undefined],
  ["https://mal.example", undefined],
])("route %s leads to %s", (recordRoute, route) => expect(routeOf({ recordRoute })).toBe(route));
