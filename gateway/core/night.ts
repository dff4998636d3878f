/** When the system writes to customers of its own accord. */
const [NIGHT, MORNING] = [22, 7];

export const isNight = (time = new Date()): boolean => time.getHours() < MORNING || time.getHours() >= NIGHT;

/** Whether what leaves each day at this hour may leave now: later too, if the system was off, but it wakes nobody. */
export const isTimeFor = (hour: number, now = new Date()): boolean =>
  now.getHours() === hour || (now.getHours() > hour && !isNight(now));
