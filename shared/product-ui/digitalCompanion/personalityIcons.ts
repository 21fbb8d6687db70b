/*
 * Gives each of the four personality keys the lucide icon that pictures it.
 */
import Brain from "lucide-react/icons/brain";
import Heart from "lucide-react/icons/heart";
import Sun from "lucide-react/icons/sun";
import Waves from "lucide-react/icons/waves";

export const personalityIcons = { gentle: Heart, cheerful: Sun, rational: Brain, calm: Waves };
