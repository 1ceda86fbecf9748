/** Takes some samples; true when nobody wants to hear more. */
export type Hear = (samples: Int16Array, rate: number) => boolean;

/** Says one sentence; 1 is the usual speed. */
export type Speaker = (sentence: string, speed: number, hear: Hear) => void;
