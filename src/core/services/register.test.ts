/*
 * Runs the saving and merging of a register on a small service, without a server. The mocked
 * request notes each call in sent, then returns or throws whatever the current answer function
 * gives. A test therefore sets answer before it saves, and afterwards finds the calls in sent by
 * their order. Both are shared by the tests; sent is emptied and the service made anew before each
 * one.
 */
import { beforeEach, expect, it, vi } from "vitest";
import { TagService as calls } from "#schema/tag/tag_calls.js";
import { BaseService } from "./BaseService";
import { errorRecord } from "./errors";
import { cloneDeep } from "./records";

class Tags extends BaseService {
  override calls = calls;
  override entityKey = "tag";
  override getModel = () => ({ name: "", color: "" });
}

interface Sent {
  verb: string;
  body: Record<string, unknown>;
  key?: string;
}
const sent: Sent[] = [];
let answer: (call: Sent) => unknown;
let tags: Tags;
beforeEach(() => {
  sent.length = 0;
  tags = new Tags();
  vi.spyOn(BaseService.prototype, "request").mockImplementation(async (_url, verb, body, options) => {
    // The body is copied at the time of the call, so that later edits to the record cannot alter
    // what was noted.
    const call = { verb, body: cloneDeep(body) as Sent["body"], key: options?.once?.id };
    sent.push(call);
    return { data: answer(call) } as never;
  });
});

it("an update names what the user changed, as the schema writes it", async () => {
  answer = ({ body }) => body;
  tags.setRecord({ id: "1", name: "a", color: "#111111", onlyHere: 1 });
  // Both members change, but the mask may name only fields that the update call of the schema
  // lists, so onlyHere stays out.
  Object.assign(tags.record, { name: "b", onlyHere: 2 });
  await tags.save();
  expect(sent[0].body.updateMask).toEqual({ paths: ["name"] });
  // This colour is not saved yet, so the mask must still name it after syncBaseline.
  tags.record.color = "#222222";
  tags.syncBaseline();
  tags.record.name = "c";
  await tags.save();
  expect(sent[1].body.updateMask).toEqual({ paths: ["name", "color"] });
  // An empty mask would mean the whole record.
  await tags.save({ isUnchanged: true });
  expect(sent[2].body.updateMask).toEqual({ paths: ["id"] });
  // Nothing differs from the loaded record and isUnchanged is not given, so the list of paths is
  // empty and the body carries no mask.
  tags.setRecord({ id: "1", name: "set by a program" });
  await tags.save();
  expect(sent[3].body).not.toHaveProperty("updateMask");
});

it("an update after a lost answer also takes back what the user has put back", async () => {
  tags.setRecord({ id: "1", name: "a", color: "#111111" });
  tags.record.name = "b";
  answer = () => {
    throw errorRecord("…", { code: "NO_RESPONSE" });
  };
  await expect(tags.save()).rejects.toThrow();
  tags.record.name = "a";
  answer = ({ body }) => body;
  // The name equals the loaded one again, but the server may have stored "b". The paths of the
  // unanswered save are therefore added to the mask.
  await tags.save({ isUnchanged: true });
  expect(sent[1].body).toMatchObject({ tag: { name: "a" }, updateMask: { paths: ["name"] } });
  await tags.save({ isUnchanged: true });
  expect(sent[2].body.updateMask).toEqual({ paths: ["id"] });
});

it("a record that is read again keeps the rows that were typed, and takes those of others", () => {
  const row = { id: "1", text: "a" };
  tags.setRecord({ id: "1", rows: [row] });
  // The typed row and a colleague's new row both have id 2; the merge must keep both.
  tags.record.rows = [row, { id: "2", text: "mine" }];
  tags.mergeRecord({
    id: "1",
    rows: [
      { id: "1", text: "theirs" },
      { id: "2", text: "new" },
    ],
  });
  expect(tags.record.rows.map(({ text }: typeof row) => text).sort()).toEqual(["mine", "new", "theirs"]);
});

it("a new record whose answer was lost is not stored twice, and what changed since is saved", async () => {
  tags.newRecord();
  Object.assign(tags.record, { name: "a", color: "#111111" });
  answer = () => {
    throw errorRecord("…", { code: "NO_RESPONSE" });
  };
  await expect(tags.save()).rejects.toThrow();
  tags.record.name = "b";
  const stored = { id: "7", name: "a", color: "#111111" };
  answer = ({ verb, body }) => {
    if (verb === "PUT") return body;
    throw errorRecord("…", { code: "ALREADY_DONE", body: { answer: { tag: stored } } });
  };
  await tags.save();
  // The calls are the POST without an answer, its repetition under the same key, and the PUT that
  // brings the later name to the stored record 7.
  expect(sent[1].key).toBe(sent[0].key);
  expect(sent[2]).toMatchObject({
    verb: "PUT",
    body: { id: "7", tag: { ...stored, name: "b" }, updateMask: { paths: ["name"] } },
  });
  expect(tags.list).toEqual([{ ...stored, name: "b" }]);
  tags.newRecord();
  answer = () => ({ tag: { id: "8" } });
  await tags.save();
  expect(sent[3].key).not.toBe(sent[0].key);
});

it("a refused field is named as its form names it", async () => {
  // The caption replaces the schema's name in the message and in each text of messageList.
  Object.assign(tags, { fields: { color: { caption: "Cor" } } });
  answer = () => {
    const message = 'O campo "color" precisa ser preenchido.';
    throw errorRecord(message, { code: "INVALID_ARGUMENT", messageList: [message] });
  };
  const told = 'O campo "Cor" precisa ser preenchido.';
  await expect(tags.save()).rejects.toMatchObject({ message: told, messageList: [told] });
});
