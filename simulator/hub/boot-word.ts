// No imports: the Vite configuration imports this file too.

/** What a simulated target expects before it enters its bootloader. */
export const simulatedBootWord = 'SIMT';
