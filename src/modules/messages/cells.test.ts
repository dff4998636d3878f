import { expect, it, vi } from "vitest";
import { messageCell, messageTime } from "./cells";

vi.mock("dompurify", () => ({ default: {} }));

it.each([
  ["an unknown state as plain cell", "status", { status: "STATUS_UNSPECIFIED" }, undefined],
  [
    "a failure's reason as text",
    "status",
    { status: "STATUS_FAILED", failureReason: '"><b>x' },
    expect.stringContaining('title="&quot;&gt;&lt;b&gt;x"'),
  ],
  ["an unknown type as a dash", "type", {}, "—"],
  [
    "a recipient's name as text",
    "recipientsSummary",
    { recipientsSummary: "<b>Ana" },
    expect.stringContaining("&lt;b&gt;Ana"),
  ],
  [
    "all recipients in the tooltip",
    "recipientsSummary",
    { participantIds: ["a", "b"] },
    expect.stringMatching(/title="a, b">-</),
  ],
  ["any other column as plain cell", "title", { title: "x" }, undefined],
] as const)("shows %s", (_, field, row, expected) => {
  expect(messageCell(field, row as object)).toEqual(expected);
});

it.each([
  [{ seconds: 1_717_176_600 }, "31/05/2024 14:30"],
  [new Date(2024, 4, 31, 14, 30), "31/05/2024 14:30"],
  ["2024-05-31T17:30:00Z", "31/05/2024 14:30"],
  ["25/12/2024 10:00:15", "25/12/2024 10:00:15"],
  ["ontem", "-"],
  ["", "-"],
  [null, "-"],
])("writes the time %j", (value, text) => {
  expect(messageTime(value)).toBe(text);
});
