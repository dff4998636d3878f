/** Where a message can go. */
import { onlyNumber } from "../../../core/format/text.ts";

export const isEmailAddress = (text: string): boolean =>
  text.length <= 254 && /^[\w.%+-]+@[a-z\d-]+(\.[a-z\d-]+)*\.[a-z]{2,}$/i.test(text);

/** Area code and number, without the country's code. */
export const phoneDigits = (text?: string | null): string => onlyNumber(text).replace(/^0+|^55(?=\d{10,11}$)/g, "");

export const isPhoneNumber = (text: string): boolean =>
  !/[^\d\s().+-]/.test(text) && /^[1-9]{2}(9\d{8}|[2-5]\d{7})$/.test(phoneDigits(text));

export const isMobileNumber = (text: string): boolean => /^[1-9]{2}9\d{8}$/.test(phoneDigits(text));
