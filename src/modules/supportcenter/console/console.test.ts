/*
 * Checks which messages sound, which rings survive a rebuild and how a loaded page joins the
 * messages held. The rules receive `NOW` as their time, so limits such as the silence between
 * sounds can be tested to the millisecond. The helpers fill in defaults, and each case states only
 * what differs from them.
 */
import { expect, it } from "vitest";
import { toRow } from "../shared/caseRow";
import { fromEvent, type ChatMessage } from "../shared/chatMessage";
import { joinPage } from "./messageStore";
import { rebuildRings, ringFromEvent } from "./rings";
import { shouldSound, type SoundContext } from "./soundRule";

const NOW = 1_000_000;
/**
 * The defaults let a visitor's message sound: the user has the case, it is not open, and 1,000,000
 * ms have passed since the last sound. Each call gets a fresh `seen`, so no case silences another.
 */
const context = (more: Partial<SoundContext> = {}): SoundContext => ({
  caseId: "1",
  userId: "eu",
  operatorId: "eu",
  joinedOperatorIds: [],
  withAi: false,
  alertTeamOnAiCases: false,
  openCaseId: "",
  inView: true,
  seen: new Set(),
  lastSound: 0,
  now: NOW,
  ...more,
});
const message = (more = {}) =>
  fromEvent(
    { id: "m", content: "Oi", sender_type: "visitor", sender_id: "rita", ...more },
    { userId: "eu", userName: "Eu" },
  );

it.each<[string, boolean, object, Partial<SoundContext>]>([
  ["of the own customer", true, {}, {}],
  ["of a customer without operator", true, {}, { operatorId: "" }],
  ["of a colleague's customer", false, {}, { operatorId: "ana" }],
  ["of a case that one has joined", true, {}, { operatorId: "ana", joinedOperatorIds: ["eu"] }],
  ["in the case that one looks at", false, {}, { openCaseId: "1" }],
  ["in the open case behind another window", true, {}, { openCaseId: "1", inView: false }],
  ["1500 ms after the last sound", false, {}, { lastSound: NOW - 1500 }],
  ["of a customer whom the assistant serves", false, {}, { withAi: true }],
  ["the same, where the team wants to hear it", true, {}, { withAi: true, alertTeamOnAiCases: true }],
  ["a colleague's note", true, { sender_type: "operator", sender_id: "ana", is_note: true }, {}],
  ["one's own note", false, { sender_type: "operator", sender_id: "eu", is_note: true }, {}],
  [
    "a note where nobody has the case",
    false,
    { sender_type: "operator", sender_id: "ana", is_note: true },
    { operatorId: "" },
  ],
  ["a line of the system", false, { sender_type: "system", is_system: true, signal: true }, {}],
  ["an operator's answer", false, { sender_type: "operator" }, {}],
])("sounds for a message %s: %s", (_, expected, data, more) =>
  expect(shouldSound(message(data), context(more))).toBe(expected),
);

it("sounds once for a message that comes twice", () => {
  // Both calls share this set while `lastSound` stays 0, so the second is refused as a duplicate
  // and not because of the silence.
  const seen = new Set<string>();
  expect([shouldSound(message(), context({ seen })), shouldSound(message(), context({ seen }))]).toEqual([true, false]);
});

it("ends a ring when its time is over, or when the case no longer asks for this operator", () => {
  const later = new Date(NOW + 5000).toISOString();
  const ring = (id: string, more = {}) => ringFromEvent({ case_id: id, ...more }, NOW)!;
  // "longe" has no case in the list and stays until its time ends; "velho" ended 1 ms ago and
  // goes.
  const rings = [
    ring("perdido"),
    ring("longe"),
    ring("velho", { ring_expires_at: new Date(NOW - 1).toISOString() }),
    ring("socorro", { rescue: true }),
    ring("ajudado", { rescue: true }),
  ];
  // "vindo" has an operator but still rings, because it is being transferred to "eu". "perdido"
  // went to "ana" without a transfer, which ends its ring. "ajudado" ends because "eu" has already
  // joined, while "socorro" still waits for help.
  const cases = [
    toRow({ id: "novo", ringOperatorId: "eu", ringExpiresAt: later, visitorName: "Rita" }),
    toRow({
      id: "vindo",
      ringOperatorId: "eu",
      ringExpiresAt: later,
      operatorId: "ana",
      operatorName: "Ana",
      pendingOperatorId: "eu",
    }),
    toRow({ id: "perdido", operatorId: "ana" }),
    toRow({ id: "socorro", operatorId: "ana", rescuing: true }),
    toRow({ id: "ajudado", operatorId: "ana", rescuing: true, joinedOperators: [{ id: "eu" }] }),
  ];
  // Rings built from the cases come first, then the kept ones in their former order.
  expect(rebuildRings(rings, cases, "eu", NOW).map(({ caseId, transferidoPor }) => [caseId, transferidoPor])).toEqual([
    ["novo", ""],
    ["vindo", "Ana"],
    ["longe", ""],
    ["socorro", ""],
  ]);
  expect(ring("x").expiresAt).toBe(NOW + 30_000);
  expect(ringFromEvent({}, NOW)).toBeUndefined();
});

it("joins a loaded page with what is held, and leaves no gap where they do not meet", () => {
  // Times are compared as text, so the seconds are padded to two digits.
  const list = (...ids: number[]) =>
    ids.map((id) => ({ id: String(id), createdAt: `2026-01-01T00:00:${String(id).padStart(2, "0")}Z` }) as ChatMessage);
  const ids = (messages: ChatMessage[]) => messages.map(({ id }) => Number(id));
  // The overlap starts at 2, so 1 stays in front; 6 is newer than the page's last message, 5, and
  // stays behind it.
  expect(ids(joinPage(list(1, 2, 3, 6), list(2, 3, 4, 5)))).toEqual([1, 2, 3, 4, 5, 6]);
  // No id is shared, so 3 to 6 might be missing between them, and the held messages are dropped.
  expect(ids(joinPage(list(1, 2), list(7, 8)))).toEqual([7, 8]);
});
