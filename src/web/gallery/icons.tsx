import { Icon } from "../ui/icon";
import { ICONS, type IconName } from "../ui/icons";
import { Section, Specimens } from "./specimens";

const NAMES = Object.keys(ICONS) as IconName[];

export function IconSpecimens() {
  return (
    <Section title="Icons">
      <Specimens name="Sizes and colours">
        {[12, 14, 15, 16, 18, 28].map((size) => (
          <Icon key={size} name="shield-check" size={size} />
        ))}
        <Icon name="triangle-alert" className="text-danger" />
        <Icon name="circle-check" className="text-success" />
        <Icon name="loader" className="animate-spin text-secondary" />
      </Specimens>
      <ul className="grid grid-cols-[repeat(auto-fill,minmax(var(--spacing-illustration-sm),1fr))] gap-space-8">
        {NAMES.map((name) => (
          <li
            key={name}
            className="flex flex-col items-center gap-space-8 rounded-lg border border-subtle bg-surface px-space-4 py-space-16"
          >
            <Icon name={name} size={18} />
            <span className="text-center text-caption text-secondary">{name}</span>
          </li>
        ))}
      </ul>
    </Section>
  );
}
