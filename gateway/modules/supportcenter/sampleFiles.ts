/** Pictures and sounds of sample customers. */
import type { CaseAttachmentUploadJson } from "#schema/supportcenter/case/case_pb.js";
import { shapes, writePng } from "../../core/samples/picture.ts";

/**
 * Builds sample attachments in memory as base64 text, so no media files are read. The pictures are
 * drawn once, when the module loads; the sound is computed at the first call of voice and kept in
 * heard for later calls.
 */
const picture = (name: string, paint: Parameters<typeof writePng>[0]): CaseAttachmentUploadJson => ({
  name,
  contentType: "image/png",
  base64Content: writePng(paint).toString("base64"),
});

export const photos = {
  cheese: picture(
    "queijo.png",
    shapes(
      [238, 226, 206],
      [190, 158, 116],
      [[232, 190, 96], 0.5, 0.55, 0.3, 0.28],
      [[246, 214, 132], 0.5, 0.46, 0.28, 0.2],
    ),
  ),
  box: picture(
    "caixa-amassada.png",
    shapes(
      [214, 222, 230],
      [150, 160, 172],
      [[176, 128, 82], 0.5, 0.56, 0.34, 0.3],
      [[140, 98, 60], 0.62, 0.6, 0.1, 0.12],
    ),
  ),
};

const RATE = 8000;
let heard: string | undefined;

/** Makes two seconds of sound that resembles a voice. */
function sound(): string {
  // One byte per sample: 16000 bytes at 8000 per second last two seconds, after a header of 44
  // bytes.
  const length = 2 * RATE;
  const bytes = Buffer.alloc(44 + length);
  bytes.write("RIFF", 0);
  bytes.writeUInt32LE(36 + length, 4);
  bytes.write("WAVEfmt ", 8);
  bytes.writeUInt32LE(16, 16);
  // The WAV header: uncompressed, mono, 8 bits.
  for (const [place, value] of [
    [20, 1],
    [22, 1],
    [32, 1],
    [34, 8],
  ])
    bytes.writeUInt16LE(value, place);
  // Sample rate and byte rate are equal only because a sample takes one byte.
  for (const place of [24, 28]) bytes.writeUInt32LE(RATE, place);
  bytes.write("data", 36);
  bytes.writeUInt32LE(length, 40);
  for (let i = 0; i < length; i++) {
    // The second factor fades the whole sound in and out; the first makes it pulse about twice a
    // second.
    const syllable = Math.abs(Math.sin(i / 1300)) * Math.sin((i / length) * Math.PI);
    // Silence is 128 in unsigned 8-bit sound, and a swing of 70 stays within 58 to 198, so no byte
    // wraps around.
    bytes[44 + i] = 128 + 70 * syllable * Math.sin((i / RATE) * 2 * Math.PI * (170 + 40 * Math.sin(i / 2600)));
  }
  return bytes.toString("base64");
}

export const voice = (): CaseAttachmentUploadJson => ({
  name: "audio.wav",
  contentType: "audio/wav",
  base64Content: (heard ??= sound()),
});
