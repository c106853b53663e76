/** Values that the build fixes; see vite.config.ts. */
declare const __APP_VERSION__: string;
declare const __APP_BUILD__: string;
declare const __API_ORIGIN__: string;
declare const __UPDATE_ORIGIN__: string;
declare const __OFFLINE_TRUSTED_KEYS_JSON__: string;
/** Opens the bootloader of a target: four ASCII characters. */
declare const __TARGET_BOOT_WORD__: string;
