// What belongs to the operating system is kept here, so that tests can look at it and click it.
import { EventEmitter } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';

interface ItemOptions {
  id?: string;
  label?: string;
  role?: string;
  type?: string;
  checked?: boolean;
  submenu?: ItemOptions[];
  click?: (item: MenuItem, window: unknown, event: object) => void;
}

/** What entries do by themselves; the windows add theirs. */
export const roles: Record<string, () => void> = {};

class MenuItem {
  enabled = true;
  visible = true;
  checked = false;
  type = 'normal';
  id = '';
  label = '';
  role = '';
  submenu?: Menu;
  readonly click: () => void;

  constructor({ submenu, click, ...options }: ItemOptions) {
    Object.assign(this, options);
    if (submenu) this.submenu = Menu.buildFromTemplate(submenu);
    this.click = () => {
      if (this.type === 'checkbox') this.checked = !this.checked;
      if (this.type === 'radio') this.checked = true;
      if (click) click(this, undefined, {});
      else roles[this.role]?.();
    };
  }
}

export class Menu {
  static #current: Menu | null = null;
  items: MenuItem[] = [];

  static buildFromTemplate(template: ItemOptions[]): Menu {
    const menu = new Menu();
    menu.items = template.map(options => new MenuItem(options));
    return menu;
  }
  static setApplicationMenu(menu: Menu | null): void {
    Menu.#current = menu;
  }
  static getApplicationMenu = () => Menu.#current;

  getMenuItemById(id: string): MenuItem | null {
    for (const item of this.items) {
      const found = item.id === id ? item : item.submenu?.getMenuItemById(id);
      if (found) return found;
    }
    return null;
  }
}

export class Tray extends EventEmitter {
  /** The one that stands in the tray. */
  static current: Tray | null = null;
  image: unknown;
  toolTip = '';
  menu: Menu | null = null;

  constructor(image: unknown) {
    super();
    this.image = image;
    Tray.current = this;
  }
  setImage(image: unknown): void {
    this.image = image;
  }
  setToolTip(text: string): void {
    this.toolTip = text;
  }
  setContextMenu(menu: Menu | null): void {
    this.menu = menu;
  }
  isDestroyed = () => false;
}

interface Box {
  title?: string;
  message: string;
  detail?: string;
  defaultId?: number;
}

/** Boxes go to the error output; those with a choice are answered by the test, or with their default. */
export const dialog = {
  chosenPath: '',
  chosenButton: null as number | null,
  async showOpenDialog() {
    return { canceled: !this.chosenPath, filePaths: this.chosenPath ? [this.chosenPath] : [] };
  },
  async showSaveDialog() {
    return { canceled: !this.chosenPath, filePath: this.chosenPath };
  },
  showErrorBox: (title: string, content: string) => console.error(`[Box] ${title}: ${content}`),
  showMessageBoxSync(...args: unknown[]): number {
    const { title, message, detail, defaultId } = args.at(-1) as Box;
    console.error(`[Box] ${title}: ${detail ?? message}`);
    return dialog.chosenButton ?? defaultId ?? 0;
  },
  async showMessageBox(...args: unknown[]) {
    return { response: dialog.showMessageBoxSync(...args), checkboxChecked: false };
  },
};

/** `opened` is what was handed to other programs. */
export const shell = {
  opened: [] as string[],
  async openExternal(url: string): Promise<void> {
    this.opened.push(url);
  },
  async openPath(path: string): Promise<string> {
    this.opened.push(path);
    return '';
  },
};

export class ClipboardItem {
  readonly types: string[];
  readonly #items: Record<string, Blob>;

  constructor(items: Record<string, Blob>) {
    this.#items = items;
    this.types = Object.keys(items);
  }
  getType = async (type: string) => this.#items[type];
}

export const clipboard = {
  text: '',
  items: [] as ClipboardItem[],
  writeText(text: string): void {
    this.text = text;
  },
  readText(): string {
    return this.text;
  },
  async write(items: ClipboardItem[]): Promise<void> {
    this.items = items;
  },
  async read(): Promise<ClipboardItem[]> {
    return this.items;
  },
};

/** Only macOS has one that does anything. */
export const autoUpdater = new EventEmitter();

class NativeTheme extends EventEmitter {
  #source = 'system';
  get themeSource(): string {
    return this.#source;
  }
  set themeSource(source: string) {
    this.#source = source;
    this.emit('updated');
  }
  get shouldUseDarkColors(): boolean {
    return this.#source === 'dark';
  }
}
export const nativeTheme = new NativeTheme();

const image = (png: Buffer) => ({
  isEmpty: () => png.length === 0,
  toPNG: () => png,
  getSize: () => ({ width: png.readUInt32BE(16), height: png.readUInt32BE(20) }),
});
export const nativeImage = {
  createFromPath: (path: string) => image(existsSync(path) ? readFileSync(path) : Buffer.alloc(0)),
  createFromBuffer: image,
};
