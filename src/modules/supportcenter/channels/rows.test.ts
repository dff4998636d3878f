/*
 * Checks which rows two widgets and seven channels give, in what order, and the subtitle of each.
 * Both expectations read the same `rows`, so a change in the sorting breaks both.
 */
import { expect, it } from "vitest";
import type { SupportChannel } from "../shared/SupportChannelService";
import { buildChannelRows, channelSubtitle } from "./rows";

const channel = (id: string, type: number, more: Partial<SupportChannel> = {}): SupportChannel => ({
  id,
  type,
  name: id,
  active: true,
  resolvedNotice: 0,
  csat: 0,
  aiLearning: 0,
  ...more,
});

it("shows one row for each chat of a site and each other channel, by kind and name", () => {
  // The inactive channel of "loja" stands before the active one, yet the widget's row must take
  // "principal", and "desligado" gets no row of its own.
  const channels = [
    channel("fone", 5),
    channel("Zap B", 1, { integrationName: "Balcão", departmentName: "Vendas" }),
    channel("Ágil", 1),
    channel("sms", 6),
    channel("desligado", 3, { widgetConfigId: "loja", active: false }),
    channel("principal", 3, { widgetConfigId: "loja" }),
    channel("órfão", 3, { widgetConfigId: "gone" }),
  ];
  const rows = buildChannelRows([{ id: "loja", name: "Loja" }, { id: "novo" }], channels);
  // The widget without a name sorts as "Chat do site", hence before "Loja".
  expect(rows.map(({ key, channel: own }) => [key, own?.id])).toEqual([
    ["w:novo", undefined],
    ["w:loja", "principal"],
    ["c:órfão", "órfão"],
    ["c:Ágil", "Ágil"],
    ["c:Zap B", "Zap B"],
    ["c:fone", "fone"],
    ["c:sms", "sms"],
  ]);
  expect(rows.map(channelSubtitle)).toEqual([
    "Chat do site",
    "Chat do site",
    "Chat do site cujo widget foi excluído",
    "WhatsApp",
    "WhatsApp · Balcão · Vendas",
    "Telefone",
    "",
  ]);
});
