/** The server's time. */
export type Clock = () => Date;
