import { Broadcast, ChangeNotifier } from '@/core/state';
import { BackHandlers } from '@/platform/back-handlers';
import type {
  AppInfo,
  AppLifecycle,
  LinkOpener,
  NetworkMonitor,
  OwnFiles,
  OwnFilesState,
  PermissionStatus,
  Permissions,
} from '@/platform/ports';

export class MemoryNetwork implements NetworkMonitor {
  private readonly events = new Broadcast<readonly string[]>();

  onChange(next: (interfaces: readonly string[]) => void, failed: (error: unknown) => void) {
    return this.events.listen(next, failed);
  }

  /** The interfaces that are up now: "wifi", "mobile" ..., or "none". */
  change(...interfaces: string[]): void {
    // Called without arguments this emits an empty list; offline has to be passed as 'none'.
    this.events.emit(interfaces);
  }

  fail(error: unknown): void {
    this.events.fail(error);
  }
}

export class MemoryLifecycle implements AppLifecycle {
  private readonly changes = new Broadcast<boolean>();
  private readonly handlers = new BackHandlers();
  private foreground = true;

  get resumed(): boolean {
    return this.foreground;
  }

  set resumed(resumed: boolean) {
    // Listeners hear transitions, not assignments: setting true while already true emits nothing.
    // The field changes before the emit, so a listener that reads `resumed` gets the new value.
    if (resumed === this.foreground) return;
    this.foreground = resumed;
    this.changes.emit(resumed);
  }

  onResumed(listener: (resumed: boolean) => void) {
    return this.changes.listen(listener);
  }

  onBack(handler: () => boolean) {
    return this.handlers.add(handler);
  }

  /** False: nobody handled it, the application would be left. */
  pressBack(): boolean {
    return this.handlers.handle();
  }
}

export class MemoryPermissions implements Permissions {
  microphone: PermissionStatus = 'denied';
  /** What the person answers when asked. */
  nextAnswer: PermissionStatus = 'granted';
  /** How often a dialog was shown. */
  requests = 0;
  settingsOpen = true;

  async microphoneStatus(): Promise<PermissionStatus> {
    return this.microphone;
  }

  async requestMicrophone(): Promise<PermissionStatus> {
    this.requests += 1;
    // The answer becomes the stored status, so a later `microphoneStatus()` reports it without
    // raising `requests`.
    this.microphone = this.nextAnswer;
    return this.microphone;
  }

  async openAppSettings(): Promise<boolean> {
    return this.settingsOpen;
  }
}

export class MemoryLinks implements LinkOpener {
  readonly opened: string[] = [];
  accept = true;

  async open(url: string): Promise<boolean> {
    // Recorded before the answer, so a link refused through `accept = false` is listed too.
    this.opened.push(url);
    return this.accept;
  }
}

export class MemoryAppInfo implements AppInfo {
  version = '1.0.0';
  build = '1';
  manufacturer = 'Memory';
  model = 'Tablet';
  /**
   * While this is set both methods reject with it; it is not used up by a call.
   */
  failure?: Error;

  async package() {
    if (this.failure) throw this.failure;
    return { version: this.version, build: this.build };
  }

  async device() {
    if (this.failure) throw this.failure;
    return { manufacturer: this.manufacturer, model: this.model };
  }
}

export class MemoryOwnFiles extends ChangeNotifier implements OwnFiles {
  private known: OwnFilesState = 'kept';

  get state(): OwnFilesState {
    return this.known;
  }

  set state(state: OwnFilesState) {
    // Runs on each assignment, also when the state stays the same, unlike the setter of `resumed`
    // above.
    this.known = state;
    this.notify();
  }
}
