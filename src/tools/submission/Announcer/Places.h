/*
 * Holds two fixed lists of names, each as a single string with a semicolon between entries. The
 * compiler joins the adjacent literals, so every line but the last has to end with a semicolon;
 * without it "Austria" and "Azerbaijan" would become one entry, "AustriaAzerbaijan". The last
 * entry has none, so that splitting the string gives no empty name at the end.
 */
#pragma once
// What the owner's details offer, with semicolons between.

namespace Announcer {

// Some names contain a comma, such as "Macedonia, Former Yugoslav Rep", so a comma cannot serve as
// separator, and no name may contain a semicolon.
inline constexpr char Countries[] =
    "Afghanistan;Albania;Algeria;Andorra;Angola;Anguilla;Antarctica;Antigua And Barbuda;Argentina;Armenia;Aruba;Australia;Austria;"
    "Azerbaijan;Bahamas;Bahrain;Bangladesh;Barbados;Belarus;Belgium;Belize;Benin;Bhutan;Bolivia;Bosnia And Herzegovina;Botswana;"
    "Brazil;Bulgaria;Burkina Faso;Burma;Burundi;Cambodia;Cameroon;Canada;Cape Verde;Cayman Islands;Central African Republic;Chad;"
    "Chile;China;Colombia;Costa Rica;Cote D'Ivoire;Croatia;Cuba;Cyprus;Czech Republic;Democratic Republic Of The Congo;Denmark;"
    "Djibouti;Dominica;Dominican Republic;Ecuador;Egypt;El Salvador;Equatorial Guinea;Eritrea;Estonia;Ethiopia;Fiji;Finland;France;"
    "French Guiana;French Polynesia;Gabon;Gambia;Georgia;Germany;Ghana;Gibraltar;Greece;Greenland;Grenada;Guadeloupe;Guam;Guatemala;"
    "Guinea-Bissau;Guinea;Guyana;Haiti;Honduras;Hong Kong;Hungary;Iceland;India;Indonesia;Iran;Iraq;Ireland;Israel;Italy;Jamaica;"
    "Japan;Jordan;Kazakhstan;Kenya;Kuwait;Kwajalein State;Kyrgyzstan;Laos;Latvia;Lebanon;Lesotho;Liberia;Libya;Liechtenstein;"
    "Lithuania;Luxembourg;Macau;Macedonia, Former Yugoslav Rep;Madagascar;Malawi;Malaysia;Maldives;Mali;Malta;Martinique;Mauritania;"
    "Mauritius;Mexico;Micronesia, Federated States Of Micronesia;Moldova;Monaco;Mongolia;Montenegro;Morocco;Mozambique;Namibia;Nepal;"
    "Netherlands;New Zealand;Nicaragua;Niger;Nigeria;North Korea;Norway;Oman;Pakistan;Panama;Papua New Guinea;Paraguay;Peru;"
    "Philippines;Poland;Portugal;Puerto Rico;Qatar;Republic Of The Congo;Romania;Russia;Rwanda;Saint Lucia;Saudi Arabia;Senegal;"
    "Serbia;Seychelles;Sierra Leone;Singapore;Slovakia;Slovenia;Solomon Islands;Somalia;South Africa;South Korea;Spain;Sri Lanka;"
    "Sudan;Suriname;Swaziland;Sweden;Switzerland;Syria, Syrian Arab Republic;Taiwan;Tajikistan;Tanzania, United Republic Of Tanzania;"
    "Thailand;Togo;Trinidad And Tobago;Tunisia;Turkey;Turkmenistan;Uganda;Ukraine;United Arab Emirates;United Kingdom;"
    "United States of America;Uruguay;Uzbekistan;Venezuela;Vietnam;Virgin Islands;West Bank;Western Sahara;Yemen;Zambia;Zimbabwe";

// The names are in alphabetical order except for the last, "Outside USA", which is the choice for
// everyone else and belongs at the end when states are added.
inline constexpr char States[] =
    "Alabama;Alaska;Arizona;Arkansas;California;Colorado;Connecticut;Delaware;Florida;Georgia;Hawaii;Idaho;Illinois;Indiana;Iowa;"
    "Kansas;Kentucky;Louisiana;Maine;Maryland;Massachusetts;Michigan;Minnesota;Mississippi;Missouri;Montana;Nebraska;Nevada;"
    "New Hampshire;New Jersey;New Mexico;New York;North Carolina;North Dakota;Ohio;Oklahoma;Oregon;Pennsylvania;Rhode Island;"
    "South Carolina;South Dakota;Tennessee;Texas;Utah;Vermont;Virginia;Washington;Washington D.C.;West Virginia;Wisconsin;Wyoming;"
    "Outside USA";

} // namespace Announcer
