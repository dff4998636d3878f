/*
 * Builds PNG pictures in memory and checks which of them `readDrawing` takes, what it leaves out,
 * and that a document sealed with an unreadable drawing still opens. `picture` joins the parts
 * that `chunk` makes; its options change only how many bytes the pixels unpack to, or add one more
 * chunk before them.
 */
import { crc32, deflateSync } from "node:zlib";
import { PDFDocument } from "@cantoo/pdf-lib";
import { expect, it } from "vitest";
import { readDrawing } from "./drawing.ts";
import { sealed } from "./signedPdf.ts";

const HEAD = Buffer.from("89504e470d0a1a0a", "hex");

/**
 * The length counts the data alone, while the checksum covers type and data together.
 */
function chunk(type: string, data: Buffer): Buffer {
  const named = Buffer.concat([Buffer.from(type, "latin1"), data]);
  const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
  length.writeUInt32BE(data.length);
  sum.writeUInt32BE(crc32(named));
  return Buffer.concat([length, named, sum]);
}

/**
 * By default each row has one byte of its own plus four per pixel: 600 by 180 gives 180 * 2401 =
 * 432,180 bytes, exactly what `readDrawing` expects.
 */
function picture(
  width: number,
  height: number,
  { points = height * (1 + 4 * width), more = Buffer.alloc(0) as Buffer } = {},
) {
  const size = Buffer.alloc(13);
  size.writeUInt32BE(width);
  size.writeUInt32BE(height, 4);
  size.set([8, 6], 8);
  const data = deflateSync(Buffer.alloc(points));
  return Buffer.concat([HEAD, chunk("IHDR", size), more, chunk("IDAT", data), chunk("IEND", Buffer.alloc(0))]);
}

it.each([
  ["one of a pad", picture(600, 180), true],
  ["the largest of a pad", picture(2000, 1000), true],
  ["one of many points", picture(6000, 6000), false],
  ["one that unpacks to more than it says", picture(10, 10, { points: 50_000_000 }), false],
  ["half of one", picture(600, 180).subarray(0, 60), false],
  ["a word after the first bytes", Buffer.concat([HEAD, Buffer.from("assinatura")]), false],
])("takes pictures that can be unpacked: %s", (_, file, expected) => expect(Boolean(readDrawing(file))).toBe(expected));

it("leaves out what no picture needs", () =>
  expect(readDrawing(picture(60, 18, { more: chunk("zTXt", Buffer.alloc(1000)) }))).toEqual(picture(60, 18)));

it("a signed document can be opened, whatever was drawn", async () => {
  const document = await PDFDocument.create();
  document.addPage();
  const envelope = {
    title: "Contrato",
    verificationCode: "A",
    signers: [
      { id: "a", name: "Rita" },
      { id: "b", name: "Ana" },
    ],
  };
  // The first drawing has the right first bytes and nothing readable after them.
  const drawings = new Map([
    ["a", Buffer.concat([HEAD, Buffer.from("assinatura")])],
    ["b", picture(60, 18)],
  ]);
  const file = await sealed({
    original: await document.save(),
    envelope,
    address: "https://x.example",
    drawings,
    isHidden: false,
  });
  expect((await PDFDocument.load(file)).getPageCount()).toBe(2);
});
