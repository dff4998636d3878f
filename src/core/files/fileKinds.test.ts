/*
 * Checks by tables how sizes read as text and which category and icon an extension gets.
 */
import { describe, expect, it } from "vitest";
import { formatFileSize, getFileCategory, getFileIcon } from "./fileKinds";

// 1_048_575 is one byte short of 1 MB, so it stays in KB although rounding shows 1024; 5000 TB has
// no larger unit to move to.
it.each([
  [0, "0 B"],
  [undefined, "0 B"],
  [1023, "1023 B"],
  [1024, "1 KB"],
  [1536, "1,5 KB"],
  [1_048_575, "1024 KB"],
  [52_428_800, "50 MB"],
  [5000 * 1024 ** 4, "5000 TB"],
])("%s bytes read %s", (size, text) => expect(formatFileSize(size)).toBe(text));

describe("kinds", () => {
  // Category and icon can differ: csv is a document with a spreadsheet icon.
  it.each([
    ["JPG", "image", "ri-image-line"],
    ["ico", "image", "ri-image-line"],
    ["mp4", "video", "ri-video-line"],
    ["pdf", "document", "ri-file-pdf-2-line"],
    ["csv", "document", "ri-file-excel-2-line"],
    ["txt", "document", "ri-file-line"],
    ["gz", "other", "ri-archive-line"],
    [undefined, "other", "ri-file-line"],
  ])("%s is %s with %s", (fileExtension, category, icon) =>
    expect([getFileCategory({ fileExtension }), getFileIcon({ fileExtension })]).toEqual([category, icon]),
  );
});
