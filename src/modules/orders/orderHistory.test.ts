/*
 * Checks the order of the history and which entry each message joins, including messages that no
 * entry tells of.
 */
import { expect, it } from "vitest";
import { historyOf } from "./orderHistory";

/**
 * All times share one day, so only the time of day matters.
 */
const at = (time: string) => `2026-03-10T${time}Z`;

it("shows the newest first, and each message with the entry that tells of it", () => {
  const events = [
    { id: "made", type: "PEDIDO_EVENT_TYPE_CREATED", createdAt: at("10:00:00") },
    {
      id: "mail",
      type: "PEDIDO_EVENT_TYPE_SENT_TO_CUSTOMER",
      createdAt: at("11:00:00.500"),
      details: '{"destino":"rita@x.example"}',
    },
    {
      id: "phone",
      type: "PEDIDO_EVENT_TYPE_SENT_TO_CUSTOMER",
      createdAt: at("11:00:00.500"),
      details: '{"destino":"31999990000"}',
    },
  ] as const;
  // Both sends happen at the same instant, half a second after the messages, so only the address
  // can tell them apart. The loose message has no send after it and falls to the creation at
  // 10:00.
  const messages = [
    { id: "a", createdAt: at("11:00:00"), participantIds: ["31999990000"] },
    { id: "b", createdAt: at("11:00:00"), participantIds: ["rita@x.example"] },
    { id: "loose", createdAt: at("10:30:00") },
  ];
  expect(historyOf(events, messages).map(({ id, messages: own }) => [id, own.map((message) => message.id)])).toEqual([
    ["phone", ["a"]],
    ["mail", ["b"]],
    ["made", ["loose"]],
  ]);
  // Without entries there is nothing to hang messages on, and they are left out.
  expect(historyOf(undefined, messages)).toEqual([]);
});
